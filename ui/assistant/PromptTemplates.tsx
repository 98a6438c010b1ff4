import { useState } from 'react';
import { reasonOf } from '../../common/errors';
import type { PromptTemplate } from '../../common/records/task';
import { toast } from '../state/app-store';
import { copyText } from '../state/copy-text';
import { invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { IconPlus, IconTrash } from '../widgets/icons';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import styles from './PromptTemplates.module.css';
import type { CenterListProps } from './TaskStream';

interface TemplateFields {
  readonly code: string;
  readonly name: string;
  readonly description: string;
  readonly content: string;
}

export const BLANK: TemplateFields = { code: '', name: '', description: '', content: '' };

async function copyPrompt({ name, content }: PromptTemplate) {
  if (await copyText(content)) toast('ok', `已复制 [${name}] 提示词到剪贴板！`);
  else toast('err', '没能写入剪贴板，请选中正文后复制');
}

interface PromptTemplatesProps extends CenterListProps {
  templates: readonly PromptTemplate[];
  /** What was typed into the dialog; it is there again when the dialog is opened again. */
  fields: TemplateFields;
  onFields: (fields: TemplateFields) => void;
}

/** How an annotation that is handed to the assistant is worded as its task. */
export function PromptTemplates({ templates, fields, onFields, confirm, reload }: PromptTemplatesProps) {
  const [open, setOpen] = useState(false);

  async function remove({ id = '', name }: PromptTemplate) {
    const question = { message: `删除自定义模板 [${name}]？`, okText: '删除', danger: true };
    if (!(await confirm.ask(id, question))) return;
    try {
      await invoke('agent:prompt-delete', { id });
    } catch (error) {
      return toast('err', `删除失败: ${reasonOf(error, String(error))}`);
    }
    toast('ok', '模板已删除');
    await reload();
  }

  return (
    <div className={styles.library}>
      <header className={styles.head}>
        <div>
          <h2>✨ 批注改写提示词模板库</h2>
          <p>提交批注并指派云端助手 时按模板渲染成任务指令，云端助手照此执行改写。</p>
        </div>
        <Button variant="primary" icon={<IconPlus />} onClick={() => setOpen(true)}>
          新建自定义 Prompt
        </Button>
      </header>
      <div className={styles.grid}>
        {templates.map((template) => {
          const { id, code, name, description, content, isBuiltin } = template;
          const own = isBuiltin === false;
          return (
            <article key={id ?? code} className={styles.card}>
              <header>
                <b>{name}</b>
                <Badge tone={own ? 'accent' : undefined}>{own ? '✨ 自定义' : '🔒 系统预置'}</Badge>
              </header>
              <p>{description}</p>
              <section>
                <header>
                  <b>💬 提示词正文 (Prompt)</b>
                  <Button
                    size="sm"
                    variant="ghost"
                    title="复制提示词正文"
                    onClick={() => copyPrompt(template)}
                  >
                    📋 复制
                  </Button>
                </header>
                <pre>{content}</pre>
              </section>
              <footer>
                <code>{code}</code>
                {own && id && (
                  <Button
                    size="sm"
                    variant="ghost"
                    title="删除此自定义模板"
                    icon={<IconTrash size={13} />}
                    onClick={() => remove(template)}
                  >
                    删除
                  </Button>
                )}
              </footer>
              {id && confirm.barAt(id)}
            </article>
          );
        })}
      </div>
      {open && (
        <TemplateDialog
          fields={fields}
          onChange={onFields}
          onClose={() => setOpen(false)}
          onCreated={() => {
            setOpen(false);
            onFields(BLANK);
            void reload();
          }}
        />
      )}
    </div>
  );
}

interface TemplateDialogProps {
  fields: TemplateFields;
  onChange: (fields: TemplateFields) => void;
  onClose: () => void;
  onCreated: () => void;
}

function TemplateDialog({ fields, onChange, onClose, onCreated }: TemplateDialogProps) {
  const [busy, setBusy] = useState(false);
  const bind = (name: keyof TemplateFields) => ({
    value: fields[name],
    onChange: (value: string) => onChange({ ...fields, [name]: value }),
  });

  async function save() {
    const code = fields.code.trim();
    const content = fields.content.trim();
    if (!code || !content) return toast('err', 'Prompt 编码与提示词正文不能为空');
    const name = fields.name.trim() || code;
    const body = { code, name, description: fields.description.trim(), content, scope: 'general' };
    setBusy(true);
    try {
      await invoke('agent:prompt-create', { body });
    } catch (error) {
      setBusy(false);
      return toast('err', `创建失败: ${reasonOf(error, String(error))}`);
    }
    toast('ok', '自定义 Prompt 模板已创建');
    onCreated();
  }

  return (
    <Dialog
      title="新建自定义 Prompt 模板"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button variant="primary" busy={busy} onClick={save}>
            保存模板
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <TextField
          label="模板代号 (Code)"
          placeholder="例如：code-refactor / novel-dialogue"
          {...bind('code')}
        />
        <TextField label="展示名称 (Name)" placeholder="例如：代码重构与性能优化" {...bind('name')} />
        <TextField
          label="模板说明 (Description)"
          placeholder="简要描述此提示词的作用..."
          {...bind('description')}
        />
        <TextArea
          label="提示词正文 (Content)"
          placeholder="请润色上述文本，重点增强..."
          rows={5}
          className={styles.content}
          {...bind('content')}
        />
      </div>
    </Dialog>
  );
}
