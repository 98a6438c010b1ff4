import type { ReactNode } from 'react';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Dialog } from '../widgets/Dialog';
import { isEnterSubmit } from '../widgets/keys';
import { TextField } from '../widgets/TextField';
import styles from './CreateDialogs.module.css';
import type { FileChanges } from './use-file-changes';

interface CreateDialogProps {
  title: string;
  /** The folder that it will lie in. */
  place: string;
  nameLabel: string;
  placeholder: string;
  state: Pick<FileChanges['dir'], 'busy' | 'name' | 'setName' | 'setOpen' | 'submit'>;
  children?: ReactNode;
}

function CreateDialog({ title, place, nameLabel, placeholder, state, children }: CreateDialogProps) {
  const { busy, name, setName, setOpen, submit } = state;
  const close = () => setOpen(false);
  return (
    <Dialog
      title={title}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>取消</Button>
          <Button variant="primary" busy={busy} disabled={!name.trim()} onClick={submit}>
            {busy ? '创建中…' : '确认创建'}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <p className={styles.place}>将创建到：{place}</p>
        {children}
        <TextField
          aria-label={nameLabel}
          placeholder={placeholder}
          value={name}
          autoFocus
          onChange={setName}
          onKeyDown={(event) => {
            if (isEnterSubmit(event)) void submit();
          }}
        />
      </div>
    </Dialog>
  );
}

interface CreateDialogsProps {
  changes: FileChanges;
  /** "workspace / folder". */
  place: string;
}

export function CreateDialogs({ changes: { file, dir }, place }: CreateDialogsProps) {
  return (
    <>
      {file.open && (
        <CreateDialog
          title="新建文档"
          place={place}
          nameLabel="文件名"
          placeholder={`输入文件名，如：第十章（默认 .${file.ext}）`}
          state={file}
        >
          <div className={styles.types}>
            <ChipGroup label="文件类型">
              <Chip pressed={file.ext === 'md'} onClick={() => file.setExt('md')}>
                Markdown
              </Chip>
              <Chip pressed={file.ext === 'txt'} onClick={() => file.setExt('txt')}>
                纯文本
              </Chip>
            </ChipGroup>
            <span>文件名已含扩展名时以此为准</span>
          </div>
        </CreateDialog>
      )}
      {dir.open && (
        <CreateDialog
          title="新建文件夹"
          place={place}
          nameLabel="文件夹名"
          placeholder="输入文件夹名称，如：第三章"
          state={dir}
        />
      )}
    </>
  );
}
