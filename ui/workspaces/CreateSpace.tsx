import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { isEnterSubmit } from '../widgets/keys';
import { TextField } from '../widgets/TextField';
import { CloudStorageChoice } from './CloudStorageChoice';
import styles from './CreateSpace.module.css';
import type { SpaceSteps } from './Workspaces';

const NameField = ({ steps }: { steps: SpaceSteps }) => (
  <TextField
    aria-label="空间名称"
    placeholder="例如：科幻长篇小说、技术论文"
    value={steps.name}
    autoFocus
    onChange={steps.setName}
    onKeyDown={(event) => {
      if (isEnterSubmit(event)) void steps.create();
    }}
  />
);

const Buttons = ({ steps }: { steps: SpaceSteps }) => (
  <>
    <Button onClick={() => steps.setCreating(false)}>取消</Button>
    <Button variant="primary" busy={steps.submitting} disabled={!steps.canCreate} onClick={steps.create}>
      {steps.submitting ? '创建中…' : '确认创建'}
    </Button>
  </>
);

/** Asks for a new space in front of all others. */
export const CreateSpaceDialog = ({ steps }: { steps: SpaceSteps }) => (
  <Dialog
    title="创建新空间"
    width={520}
    onClose={() => steps.setCreating(false)}
    footer={<Buttons steps={steps} />}
  >
    <div className={styles.form}>
      <NameField steps={steps} />
      <CloudStorageChoice choice={steps.choice} disabled={steps.submitting} />
      <p className={styles.note}>
        {steps.choice.storageMode === 'cloud'
          ? '云空间无需托管电脑，桌面端与手机都可直接打开和保存文本。'
          : '本机文件夹内容留在托管电脑，其他设备通过中继按需访问。'}
      </p>
    </div>
  </Dialog>
);

/** Asks for a new space above the one that is open. */
export const CreateSpaceBar = ({ steps }: { steps: SpaceSteps }) => (
  <section className={styles.bar} aria-label="创建新空间">
    <b>创建新空间:</b>
    <NameField steps={steps} />
    <CloudStorageChoice choice={steps.choice} disabled={steps.submitting} />
    <div className={styles.buttons}>
      <Buttons steps={steps} />
    </div>
  </section>
);
