/*
 * Draws one model of the assistant form as a list item: ID and display name, what is known of it
 * from a preset, and the way into its detailed configuration. It holds no state. Each keystroke
 * and click goes out through a callback, and the fields show the change only once the owner passes
 * in a new row.
 */
import type { ModelPreset } from '../../../common/records/provider';
import { pad2 } from '../../../common/text';
import { assistantDisplayText } from '../../state/wording';
import { Badge } from '../../widgets/Badge';
import { Button } from '../../widgets/Button';
import { IconCheck } from '../../widgets/icons';
import { TextField } from '../../widgets/TextField';
import styles from './ModelRowFields.module.css';
import { isFromPreset, type ModelRow, presetOf, tokenText } from './provider-form';

interface ModelRowFieldsProps {
  row: ModelRow;
  number: number;
  /**
   * Changes the example shown for the ID and leaves out the configuration part, so `onConfigure`
   * can't be called for an image service.
   */
  imageService: boolean;
  /**
   * Disables removal, so that the last row can't be taken away from here.
   */
  isOnly: boolean;
  onId: (id: string) => void;
  onName: (name: string) => void;
  onConfigure: () => void;
  onRemove: () => void;
}

export function ModelRowFields({
  row,
  number,
  imageService,
  isOnly,
  onId,
  onName,
  onConfigure,
  onRemove,
}: ModelRowFieldsProps) {
  // The name is optional in the model; the field gets an empty text in its place, as a React input
  // given undefined would no longer be controlled by its value.
  const { model } = row;
  // Without a preset the whole line of badges is left out. With one, the note about automatic
  // configuration still depends on a second test, made on the model itself.
  const preset = presetOf(row);
  return (
    <li className={styles.row} aria-label={`助手 ${number}`}>
      <div className={styles.head}>
        <span className={styles.title}>
          <b>{pad2(number)}</b> 助手
        </span>
        <Button size="sm" variant="ghost" disabled={isOnly} onClick={onRemove}>
          移除
        </Button>
      </div>
      <div className={styles.fields}>
        <TextField
          label="助手 ID"
          placeholder={imageService ? '例如：gpt-image-1' : '例如：deepseek-chat'}
          spellCheck={false}
          value={model.id}
          onChange={onId}
        />
        <TextField
          label="显示名（选填）"
          placeholder="给助手起个名字"
          value={model.name ?? ''}
          onChange={onName}
        />
      </div>
      {preset && (
        <div className={styles.badges}>
          <PresetBadges preset={preset} />
          {isFromPreset(model) && <span className={styles.note}>已按预置自动配置</span>}
        </div>
      )}
      {!imageService && (
        <div className={styles.config}>
          <span className={styles.note}>{model.manual ? '已配置助手参数' : '可按需设置助手参数'}</span>
          <Button
            size="sm"
            title="编辑助手配置：上下文窗口 / 输入类型 / 能力 / 推理等级"
            onClick={onConfigure}
          >
            {model.manual ? '调整配置' : '配置'}
          </Button>
        </div>
      )}
    </li>
  );
}

function PresetBadges({ preset }: { preset: ModelPreset }) {
  // A limit the preset doesn't give counts as 0, and the `> 0` tests below then drop its badge.
  const { displayName, provider, contextWindow = 0, maxOutputTokens = 0, reasoningLevels } = preset;
  // Missing parts are removed before joining, so no separator is left hanging: "A" and "B" give "A
  // · B", "A" alone gives "A".
  const name = [displayName, provider].filter(Boolean).join(' · ');
  return (
    <>
      <Badge tone="ok" icon={<IconCheck size={12} />}>
        {assistantDisplayText(name)}
      </Badge>
      {contextWindow > 0 && <Badge>{tokenText(contextWindow)} 上下文</Badge>}
      {maxOutputTokens > 0 && <Badge>{tokenText(maxOutputTokens)} 输出</Badge>}
      {preset.supportsImage && <Badge>图片</Badge>}
      {preset.supportsPdf && <Badge>PDF</Badge>}
      {reasoningLevels && <Badge>思考: {reasoningLevels}</Badge>}
    </>
  );
}
