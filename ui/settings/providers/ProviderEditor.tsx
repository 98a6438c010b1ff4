/*
 * Edits one provider in a drawer, either a stored one or a new draft, for text assistants or for
 * image generation. The fields live in local state and reach the core only through save, or
 * through a test for which a key was typed. Rows are kept by useRows; usePresets reports what is
 * known of their ids, which fills rows and, for a new provider, the connection. ModelConfigEditor
 * opens over the drawer for a single row and writes its result back into the rows, not into the
 * store.
 */
import { type ReactNode, useRef, useState } from 'react';
import type { AgentProvider, AgentProviderView } from '../../../common/records/provider';
import { toast, useApp } from '../../state/app-store';
import { invoke } from '../../state/request';
import { assistantDisplayText } from '../../state/wording';
import { Button } from '../../widgets/Button';
import { useDrawerConfirmState } from '../../widgets/confirm';
import { Drawer } from '../../widgets/Drawer';
import { IconPlus, IconShield } from '../../widgets/icons';
import { Seg } from '../../widgets/Seg';
import { Switch } from '../../widgets/Switch';
import { TextField } from '../../widgets/TextField';
import { useStep } from '../use-step';
import { API_TYPE_OPTIONS, IMAGE_API_LABEL, seconds } from './labels';
import { ModelConfigEditor } from './ModelConfigEditor';
import { ModelRowFields } from './ModelRowFields';
import styles from './ProviderEditor.module.css';
import { type Connection, idOf, learn, type ModelRow, takeSuggestion, withId } from './provider-form';
import { usePresets } from './use-presets';

/** A stored provider, or a draft without an id. */
export type ProviderInitial = Partial<AgentProviderView>;

interface ProviderEditorProps {
  /**
   * Read once as the starting value of the states, so a changed initial does not refill a form
   * that is already mounted.
   */
  initial: ProviderInitial;
  /** A service that makes pictures. */
  imageService?: boolean;
  onClose: () => void;
  onSaved: (provider: AgentProvider) => void;
}

/**
 * The title functions test for undefined and not for an empty text: undefined means a new draft,
 * while a stored provider with an empty name still gets the editing title.
 */
const TEXTS = {
  text: {
    title: (name?: string) => (name === undefined ? '连接自有助手' : `编辑「${name}」`),
    subtitle: '配置连接信息与可用助手',
    intro: '把你的助手接入栖墨',
    explanation: '填写服务商的连接信息，再添加要使用的助手。',
    namePlaceholder: '例如：我的 DeepSeek',
  },
  image: {
    title: (name?: string) => (name === undefined ? '连接图片生成助手' : `编辑图片助手「${name}」`),
    subtitle: '连接支持 OpenAI 兼容图片生成接口的服务',
    intro: '把图片生成助手接入栖墨',
    explanation: '填写支持图片生成的服务商信息和助手 ID，如 GPT Image。生成费用由该服务商计收。',
    namePlaceholder: '例如：我的图片助手',
  },
} as const;

/**
 * These addresses are only shown as hints in the empty field; the state keeps the blank value, and
 * that is what save sends.
 */
function addressPlaceholder(apiType: string, imageService: boolean): string {
  if (imageService) return 'https://api.openai.com/v1';
  return apiType === 'anthropic-messages' ? 'https://api.anthropic.com/v1' : 'https://api.deepseek.com/v1';
}

/** Connects an assistant of the user's own. Nothing is stored before it is saved; a stored key is never shown. */
export function ProviderEditor({ initial, imageService = false, onClose, onSaved }: ProviderEditorProps) {
  const isNew = !initial.id;
  const texts = TEXTS[imageService ? 'image' : 'text'];
  const [name, setName] = useState(initial.name ?? '');
  // Type and address share one state because takeSuggestion looks at both and returns them
  // together.
  const [connection, setConnection] = useState<Connection>({
    apiType: initial.apiType ?? 'openai-chat-completions',
    baseUrl: initial.baseUrl ?? '',
  });
  // Starts blank even when a key is stored, since the view tells only hasKey. A blank field
  // therefore means "use the stored key" in save and test for an existing provider.
  const [key, setKey] = useState('');
  const [enabled, setEnabled] = useState(initial.enabled ?? true);
  const { rows, addRow, setRow, removeRow, learnAll } = useRows(initial);
  // The row whose details are being edited, or null while that editor is closed. It carries the
  // row's key, by which the result finds its way back.
  const [configured, setConfigured] = useState<ModelRow | null>(null);
  // Saving and testing are tracked apart, so each button shows its own progress, but either one
  // keeps the drawer from being dismissed.
  const saving = useStep();
  const testing = useStep();
  const confirm = useDrawerConfirmState();
  const isSaving = saving.running !== null;
  const isTesting = testing.running !== null;
  const { apiType, baseUrl } = connection;

  usePresets(
    rows,
    baseUrl,
    (id, preset) => {
      // The answer goes to all rows, and learn ignores it in those whose trimmed id is not the one
      // that was looked up.
      learnAll(id, preset);
      // A stored provider keeps its connection whatever the preset suggests. The updater form sees
      // what was typed while the lookup ran, so an address entered meanwhile is kept.
      if (isNew && preset) setConnection((now) => takeSuggestion(now, preset));
    },
    !imageService,
  );

  const save = () => {
    // Trimming makes a key of blanks count as none, which matters for both the check below and the
    // choice between a new and the stored key.
    const apiKey = key.trim();
    // Only a new image service is stopped here for lack of a key; a new text provider can be saved
    // without one and then shows the badge for a missing key.
    if (imageService && isNew && !apiKey) {
      return toast('err', '请填写图片服务商提供的 API Key');
    }
    return saving.run('save', async () => {
      // Rows with a blank id are left out of the models. If the call rejects, the lines after it
      // do not run, so the toast and onSaved follow only a completed save.
      const stored = await invoke('local-agent:provider-save', {
        provider: {
          id: initial.id,
          name,
          apiType: imageService ? 'openai-chat-completions' : apiType,
          baseUrl,
          models: rows.filter(idOf).map(({ model }) => model),
          enabled,
          imageOnly: imageService || undefined,
        },
        // Absent: the stored key stays.
        apiKey: apiKey || (isNew ? '' : undefined),
      });
      toast('ok', '已保存');
      onSaved(stored);
    });
  };

  const test = async () => {
    const { showToast } = useApp.getState();
    const apiKey = key.trim();
    // Takes the first row with an id and tests no other: for rows with the ids "", " a " and "b"
    // it gives "a".
    const modelId = rows.map(idOf).find(Boolean);
    if (!modelId) return showToast('err', '先填一个助手 ID');
    // A new provider has no stored key to fall back on, so the test needs a typed one.
    if (isNew && !apiKey) return showToast('err', '先填写 API Key 再测试');
    const sure = await confirm.ask({
      title: '测试连接',
      message: '本次测试需要执行计费：将真实调用一次助手并产生计费。',
      okText: '测试（计费）',
    });
    if (!sure) return;
    await testing.run('test', async () => {
      // A draft has no id yet, so "probe" fills the place of the provider id in the reference.
      const model = { providerId: initial.id ?? 'probe', modelId };
      const typed = { provider: { id: initial.id, name, apiType, baseUrl }, apiKey, model };
      // With a typed key the unsaved connection is sent along. Without one only the reference goes
      // out, so the test runs on the stored configuration and not on edits in the form; the toast
      // adds a note that says so.
      const { ok, response, error, ms } = await invoke('local-agent:test', apiKey ? typed : { model });
      const which = apiKey ? '' : '（测试的是已保存的配置）';
      if (ok) showToast('ok', `连接正常（${seconds(ms)} 秒）：${response || 'OK'}${which}`);
      else showToast('err', `测试失败：${assistantDisplayText(error || '未知错误')}`);
    });
  };

  return (
    <>
      <Drawer
        title={texts.title(isNew ? undefined : assistantDisplayText(initial.name ?? ''))}
        subtitle={texts.subtitle}
        dismissible={!isSaving && !isTesting}
        confirm={confirm}
        onClose={onClose}
        footer={
          <>
            {!imageService && (
              <Button className={styles.test} busy={isTesting} disabled={isSaving} onClick={test}>
                {isTesting ? '测试中…' : '测试连接'}
              </Button>
            )}
            <Button disabled={isSaving} onClick={onClose}>
              取消
            </Button>
            <Button variant="primary" busy={isSaving} onClick={save}>
              {isSaving ? '保存中…' : '保存'}
            </Button>
          </>
        }
      >
        <div className={styles.intro}>
          <b>{texts.intro}</b>
          <p>{texts.explanation}</p>
        </div>

        <Section number="01" title="连接信息" hint="使用服务商提供的接口信息">
          <TextField label="连接名称" placeholder={texts.namePlaceholder} value={name} onChange={setName} />
          <div className={styles.field}>
            <span>请求方式</span>
            {imageService ? (
              <p>{IMAGE_API_LABEL}</p>
            ) : (
              <Seg
                label="请求方式"
                value={apiType}
                options={API_TYPE_OPTIONS}
                onChange={(value) => setConnection({ ...connection, apiType: value })}
              />
            )}
          </div>
          <TextField
            label="Base URL"
            placeholder={addressPlaceholder(apiType, imageService)}
            spellCheck={false}
            value={baseUrl}
            onChange={(value) => setConnection({ ...connection, baseUrl: value })}
          />
          <TextField
            label="API Key"
            type="password"
            autoComplete="off"
            placeholder={keyPlaceholder(isNew, initial.hasKey)}
            hint={
              <span className={styles.safe}>
                <IconShield size={13} /> 密钥保存在本机系统钥匙串
              </span>
            }
            value={key}
            onChange={setKey}
          />
        </Section>

        <Section
          number="02"
          title="助手配置"
          hint="填写助手 ID，可自动识别参数"
          action={
            <Button size="sm" icon={<IconPlus size={14} />} onClick={addRow}>
              添加助手
            </Button>
          }
        >
          <ul className={styles.rows}>
            {rows.map((row, at) => (
              <ModelRowFields
                key={row.key}
                row={row}
                number={at + 1}
                imageService={imageService}
                isOnly={rows.length === 1}
                onId={(id) => setRow(withId(row, id))}
                onName={(text) => setRow({ ...row, model: { ...row.model, name: text || undefined } })}
                onConfigure={() => setConfigured(row)}
                onRemove={() => removeRow(row)}
              />
            ))}
          </ul>
        </Section>

        <Switch
          label="启用连接"
          hint="启用后可在助手列表中选择使用"
          checked={enabled}
          onChange={setEnabled}
        />
      </Drawer>
      {configured && (
        <ModelConfigEditor
          initial={configured.model}
          onClose={() => setConfigured(null)}
          onSave={(model) => {
            // Spreading the opened row keeps its key, and setRow needs that to replace the right
            // row.
            setRow({ ...configured, model });
            setConfigured(null);
          }}
        />
      )}
    </>
  );
}

/**
 * For a stored provider an undefined hasKey reads the same as false: no key is set.
 */
function keyPlaceholder(isNew: boolean, hasKey?: boolean): string {
  if (isNew) return '输入服务商提供的 API Key';
  return hasKey ? '已保存（留空不修改）' : '尚未设置';
}

/** The models of the form; there is always at least one. */
function useRows({ models = [] }: ProviderInitial) {
  // A provider without models starts with one blank row, so there is a field to type in. The keys
  // are the positions at the start: three models get 0, 1 and 2.
  const [rows, setRows] = useState<readonly ModelRow[]>(() =>
    (models.length > 0 ? models : [{ id: '' }]).map((model, key) => ({ key, model })),
  );
  // The next unused key, 3 after three initial rows. It only grows, so a key is not given out
  // again after a removal and React does not carry one row's field state over to another.
  const nextKey = useRef(rows.length);
  return {
    rows,
    // The key is taken before setRows, because React may call an updater twice in strict mode and
    // the counter would then skip ahead.
    addRow() {
      const key = nextKey.current;
      nextKey.current += 1;
      setRows((now) => [...now, { key, model: { id: '' } }]);
    },
    // Rows are matched by key and not by model id, since ids change while they are typed and may
    // be blank or equal in two rows.
    setRow: (row: ModelRow) => setRows((now) => now.map((each) => (each.key === row.key ? row : each))),
    // Filters without looking at how many rows remain; the editor tells the row fields through
    // isOnly when a single one is left.
    removeRow: (row: ModelRow) => setRows((now) => now.filter(({ key }) => key !== row.key)),
    // Two rows with the same id both take the answer, so one lookup can serve them together.
    learnAll: (...answer: [id: string, preset: Parameters<typeof learn>[2]]) =>
      setRows((now) => now.map((row) => learn(row, ...answer))),
  };
}

interface SectionProps {
  number: string;
  title: string;
  hint: string;
  action?: ReactNode;
  children: ReactNode;
}

const Section = ({ number, title, hint, action, children }: SectionProps) => (
  <section className={styles.part}>
    <header>
      <span className={styles.number}>{number}</span>
      <div>
        <h3>{title}</h3>
        <p>{hint}</p>
      </div>
      {action}
    </header>
    {children}
  </section>
);
