import type { GatewayModel } from '../../common/records/gateway';
import { GATEWAY_PROVIDER_ID } from '../assistant/cloud-writer';
import { assistantCachePrice, assistantPrice, type ChatModel, useChatModels } from '../state/chat-models';
import { modelKey } from '../state/model-routes';
import { assistantDisplayText } from '../state/wording';
import { ModelPicker } from '../widgets/ModelPicker';
import { toCloudItems } from './cloud-models';
import styles from './parts.module.css';

const CLOUD = `${GATEWAY_PROVIDER_ID}/`;
const BY_STAGE = '按助手分工';

interface ShortAssistantPickerProps {
  /** The story is kept in cloud storage: `value` is a model of the service, without its provider. */
  cloud: boolean;
  cloudModels: readonly GatewayModel[];
  cloudLoading: boolean;
  /** Empty for a local story: each step has the assistant of its stage. */
  value: string;
  onChange: (value: string) => void;
  disabled?: boolean;
  onAdd: () => void;
  note?: string;
}

/** Chooses who writes a short story. */
export function ShortAssistantPicker({
  cloud,
  cloudModels,
  cloudLoading,
  value,
  onChange,
  disabled,
  onAdd,
  note = '选定后用于短篇写作各步骤；交叉审核可另外选择。',
}: ShortAssistantPickerProps) {
  const local = useChatModels();
  const items = cloud ? toCloudItems(cloudModels) : local.models;
  const key = cloud && value ? CLOUD + value : value;
  const current = items.find(({ ref }) => modelKey(ref) === key);

  if (cloud && items.length === 0 && !cloudLoading) {
    return <p className={styles.note}>当前没有可用的云端写作助手</p>;
  }
  const follow = {
    label: BY_STAGE,
    hint: '各步骤按本书或全局分工选择',
    active: value === '',
    onPick: () => onChange(''),
  };
  return (
    <div className={styles.part}>
      <ModelPicker
        models={items}
        value={key}
        defaultKey={!cloud && local.defaultModel ? modelKey(local.defaultModel) : ''}
        loading={cloud ? cloudLoading : local.loading}
        disabled={disabled}
        prefer="down"
        prominent
        triggerLabel={current?.name ?? (value ? `当前助手不可用：${value}` : BY_STAGE)}
        triggerTitle="选择短篇写作助手"
        heading={{
          title: '选择短篇写作助手',
          hint: '用于选题、创作卡、正文和修订；交叉审核可单独指定',
        }}
        follow={cloud ? undefined : follow}
        onChange={(picked) => onChange(cloud ? picked.slice(CLOUD.length) : picked)}
        onAdd={onAdd}
      />
      {current && <Facts model={current} />}
      <p className={styles.note}>{note}</p>
    </div>
  );
}

const Facts = ({ model: { description, pricing, managed } }: { model: ChatModel }) => (
  <p className={styles.note}>
    {assistantDisplayText(description || '暂无简介')}
    <br />
    {assistantPrice(pricing, managed)}
    {pricing && ` · ${assistantCachePrice(pricing)}`}
  </p>
);
