/*
 * Edits the configuration of one model in a drawer. The model is turned into a form on opening,
 * the fields patch that form, and saving reads it back into a model or into a message that says
 * what is wrong. The level map is the exception: its text lives in a kept text outside the form
 * and is joined to it only on save. While the smart switch is on, the fields other than the ID are
 * disabled or reduced to plain display, but their values stay in the form.
 */
import { useState } from 'react';
import type { ProviderModel } from '../../../common/records/provider';
import { KeptAside } from '../../book/KeptAside';
import { type KeptText, useKeptText } from '../../book/kept-text';
import { Badge } from '../../widgets/Badge';
import { Button } from '../../widgets/Button';
import { Chip, ChipGroup } from '../../widgets/Chip';
import { Disclosure } from '../../widgets/Disclosure';
import { Drawer } from '../../widgets/Drawer';
import { IconButton } from '../../widgets/IconButton';
import { IconClose, IconLock, IconPlus } from '../../widgets/icons';
import { isEnterSubmit } from '../../widgets/keys';
import { Switch } from '../../widgets/Switch';
import { TextArea } from '../../widgets/TextArea';
import { TextField } from '../../widgets/TextField';
import styles from './ModelConfigEditor.module.css';
import { CAPABILITIES, digitsOf, formOf, INPUTS, type ModelForm, readForm, withLevel } from './model-config';

interface ModelConfigEditorProps {
  /**
   * The model the form starts from and returns to on reset. It is also passed to `readForm` on
   * save, next to the form.
   */
  initial: ProviderModel;
  onClose: () => void;
  onSave: (model: ProviderModel) => void;
}

/** Whether a model runs as the system recommends or as the user says. */
export function ModelConfigEditor({ initial, onClose, onSave }: ModelConfigEditorProps) {
  // Built by a function, so the model is converted on the first render only; a later change of
  // `initial` doesn't overwrite what was typed.
  const [form, setForm] = useState(() => formOf(initial));
  const [error, setError] = useState<string | null>(null);
  // Merges into the newest form and not the one of this render, so two patches made in a row both
  // survive. The merge is shallow: a patch with `flags` or `levels` has to bring the whole value.
  const set = (patch: Partial<ModelForm>) => setForm((now) => ({ ...now, ...patch }));
  // What is saved here is only taken into the form of the whole assistant: until that is saved, it is kept.
  const levelMap = useKeptText(null, `level-map/${initial.id}`, formOf(initial).levelMap);

  // Puts back three things, because the level map isn't part of the form state and the last error
  // would otherwise stay on screen. The drawer remains open and `onSave` isn't called.
  const reset = () => {
    setForm(formOf(initial));
    levelMap.set(formOf(initial).levelMap);
    setError(null);
  };
  const save = () => {
    // The form's own `levelMap` is only the text from the start, so the text as typed has to be
    // laid over it before reading; without that, edits to the map would be lost.
    const model = readForm({ ...form, levelMap: levelMap.text }, initial);
    // A string is the message of a failed read, anything else the finished model. On failure the
    // drawer stays open with the input untouched.
    if (typeof model === 'string') return setError(model);
    // Done only after a successful read, so text that was refused is kept exactly as typed.
    levelMap.set(levelMap.text.trim());
    // Nothing is closed here; that is up to the owner, who gets the model.
    onSave(model);
  };

  return (
    <Drawer
      title="编辑助手配置"
      subtitle="智能配置=跟随系统推荐；关闭后手动指定高级字段"
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" className={styles.reset} onClick={reset}>
            重置表单
          </Button>
          <Button onClick={onClose}>取消</Button>
          <Button variant="primary" onClick={save}>
            保存
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <div title="开启时跟随系统推荐的助手配置；关闭后以下字段由你手动指定">
          <Switch
            label="智能配置"
            hint={
              form.smart &&
              '正在使用系统推荐的助手配置（上下文窗口、输入类型、推理能力）。关闭开关可手动指定。'
            }
            checked={form.smart}
            onChange={(smart) => set({ smart })}
          />
        </div>
        <TextField
          label="助手 ID"
          placeholder="例如：kimi-k3"
          spellCheck={false}
          value={form.id}
          onChange={(id) => set({ id })}
        />
        <TextField
          label="上下文窗口"
          title="助手一次能看到的最大上下文长度（token）"
          inputMode="numeric"
          placeholder="例如：1000000"
          disabled={form.smart}
          value={form.contextWindow}
          onChange={(typed) => set({ contextWindow: digitsOf(typed) })}
        />
        <TextField
          label="最大输出 Token"
          title="助手单次回复最多能输出多少 token"
          inputMode="numeric"
          placeholder="131072"
          disabled={form.smart}
          value={form.maxOutputTokens}
          onChange={(typed) => set({ maxOutputTokens: digitsOf(typed) })}
        />
        <Disclosure summary="高级配置" open={!form.smart}>
          <Advanced form={form} set={set} levelMap={levelMap} />
        </Disclosure>
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
      </div>
    </Drawer>
  );
}

interface AdvancedProps {
  form: ModelForm;
  set: (patch: Partial<ModelForm>) => void;
  /**
   * Passed beside the form because the text area and KeptAside work on the kept text itself;
   * `form.levelMap` doesn't follow the typing.
   */
  levelMap: KeptText;
}

function Advanced({ form, set, levelMap }: AdvancedProps) {
  const { smart, flags } = form;
  // Makes one chip for each [flag, label] pair of a table, for inputs and capabilities alike, as
  // both keep their state in the same `flags`. A click sends all flags with one turned round: with
  // a false flag clicked, that one becomes true and the rest are copied. Without the copy the
  // shallow merge in `set` would drop them.
  const toggles = (table: typeof INPUTS | typeof CAPABILITIES) =>
    table.map(([flag, label]) => (
      <Chip
        key={flag}
        pressed={flags[flag]}
        disabled={smart}
        onClick={() => set({ flags: { ...flags, [flag]: !flags[flag] } })}
      >
        {label}
      </Chip>
    ));
  // Text isn't a flag: its chip is always pressed and disabled and its click does nothing, so it
  // stands outside the table of inputs.
  return (
    <div className={styles.form}>
      <div className={styles.field} title="助手能接受的输入形式；文本恒支持">
        <span>输入类型</span>
        <ChipGroup label="输入类型">
          <Chip pressed disabled onClick={() => {}}>
            文本 <IconLock size={11} />
          </Chip>
          {toggles(INPUTS)}
        </ChipGroup>
        <p className={styles.hint}>视频只能经「OpenAI 兼容（Chat Completions）」发给助手。</p>
      </div>
      <div className={styles.field} title="助手在 API 层面支持的能力">
        <span>助手能力</span>
        <ChipGroup label="助手能力">{toggles(CAPABILITIES)}</ChipGroup>
        <p className={styles.hint}>
          「原生联网搜索」用于 Anthropic Messages 和 OpenAI Responses；另外两项只作记录，不影响写作。
        </p>
      </div>
      <Levels form={form} set={set} />
      <TextArea
        label="推理参数映射"
        title="把推理等级映射成 API 请求参数；表达式里的 reasoningLevel 会被代入当前选中的等级值"
        hint="由云端助手运行时在启动时校验编译；填错会导致该助手无法启动任务。"
        rows={5}
        placeholder={'{\n  "reasoning_effort": reasoningLevel\n}'}
        spellCheck={false}
        disabled={smart}
        value={levelMap.text}
        onChange={levelMap.set}
      />
      <KeptAside kept={levelMap} disabled={smart} />
    </div>
  );
}

/**
 * Edits the ordered list of levels. In smart mode only the badges remain, without the means to add
 * or remove.
 */
function Levels({ form: { levels, smart }, set }: Omit<AdvancedProps, 'levelMap'>) {
  // Local until added: a level that is typed but not confirmed with Enter or the plus button isn't
  // in the form and so isn't saved.
  const [typed, setTyped] = useState('');
  const add = () => {
    // `withLevel` makes the new list from the old one and the typed text; the field is emptied
    // whatever comes of it.
    set({ levels: withLevel(levels, typed) });
    setTyped('');
  };
  // A level's text is both its React key and what removal compares, so the texts have to differ
  // from each other: removing one takes out every equal entry.
  return (
    <div className={styles.field} title="按语义强度从低到高排列；会作为可选项下发给会话">
      <span>推理等级（从低到高）</span>
      <div className={styles.levels}>
        {levels.map((level) => (
          <Badge key={level}>
            {level}
            {!smart && (
              <IconButton
                label={`移除 ${level}`}
                size="sm"
                className={styles.remove}
                onClick={() => set({ levels: levels.filter((other) => other !== level) })}
              >
                <IconClose size={11} />
              </IconButton>
            )}
          </Badge>
        ))}
        {!smart && (
          <>
            <TextField
              aria-label="新的推理等级"
              className={styles.typed}
              placeholder="如：high"
              value={typed}
              onChange={setTyped}
              onKeyDown={(event) => {
                // Other keys go on to normal typing.
                if (!isEnterSubmit(event)) return;
                // Stops what the browser does by default on Enter in a text field, such as
                // submitting a form around it.
                event.preventDefault();
                add();
              }}
            />
            <IconButton label="添加推理等级" onClick={add}>
              <IconPlus size={15} />
            </IconButton>
          </>
        )}
      </div>
    </div>
  );
}
