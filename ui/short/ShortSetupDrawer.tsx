import { useApp } from '../state/app-store';
import { modelKey } from '../state/model-routes';
import { assistantDisplayText } from '../state/wording';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { useDrawerConfirmState } from '../widgets/confirm';
import { Disclosure } from '../widgets/Disclosure';
import { Drawer } from '../widgets/Drawer';
import { intoView } from '../widgets/into-view';
import { Labelled } from '../widgets/Labelled';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { CloudStorageChoice } from '../workspaces/CloudStorageChoice';
import { CategoryChoice, LengthChoice } from './Choices';
import styles from './parts.module.css';
import { ShortAssistantPicker } from './ShortAssistantPicker';
import { type ShortSetup, type ShortSetupInitial, useShortSetup } from './setup';

interface ShortSetupDrawerProps {
  initial?: ShortSetupInitial;
  onClose: () => void;
}

export function ShortSetupDrawer({ initial, onClose }: ShortSetupDrawerProps) {
  const setup = useShortSetup({ initial, onClose });
  const { busy, createdId, idea, error } = setup;
  const confirm = useDrawerConfirmState();
  const firstStep = idea.trim() ? '创建并开始写创作卡' : '创建并让助手定选题';
  const createText = createdId ? '继续创建' : firstStep;

  /** Answers whether the drawer was closed. A story that is being created goes on without it. */
  async function close(): Promise<boolean> {
    const isSure =
      busy ||
      idea.trim() === (initial?.idea ?? '').trim() ||
      (await confirm.ask({
        title: '短篇还没有创建',
        message: '现在关闭会丢失写好的故事想法。',
        okText: '丢弃并关闭',
        cancelText: '继续编辑',
        danger: true,
      }));
    if (isSure && !busy) setup.setIdea(initial?.idea ?? '');
    if (isSure) onClose();
    return isSure;
  }

  const footer = (
    <>
      <Button className={styles.apart} onClick={close}>
        取消
      </Button>
      <Button
        variant="primary"
        busy={busy}
        disabled={!setup.canCreate}
        title={setup.whyNot}
        onClick={setup.create}
      >
        {busy ? '创建中…' : createText}
      </Button>
    </>
  );
  return (
    <Drawer
      title="新建短篇"
      subtitle="一个想法 → 创作卡 → 按节写完 → 一份成稿"
      size="lg"
      footer={footer}
      dismissible={!busy}
      confirm={confirm}
      onClose={close}
    >
      <div className={styles.stack}>
        <Story setup={setup} />
        <Advanced setup={setup} />
        <Place setup={setup} close={close} />
        {error && (
          <p key={error} ref={intoView} className={styles.error} role="alert">
            {error}
            {createdId && '（空间已经建好，改好后点「继续创建」不会重复建）'}
          </p>
        )}
      </div>
    </Drawer>
  );
}

function Story({ setup }: { setup: ShortSetup }) {
  const { busy, taxonomy, pick } = setup;
  const isBuiltIn = taxonomy.version.startsWith('bundled');
  const hint = [pick.genreHint, isBuiltIn ? '服务端类目暂时不可用，正在用内置类目。' : '']
    .filter(Boolean)
    .join(' ');
  return (
    <>
      <p className={styles.intro}>
        短篇 = 一个独立空间。创作卡、每节正文、自检和成稿都放在 <code>短篇/&lt;书名&gt;/</code>{' '}
        里；它不会出现在长篇书架上，也不会影响你正在写的那本长篇。
        书名和想法都可以留空：留空时助手按知识库和下面的频道 /
        题材先出选题候选（避开你已写过的），你挑一个再往下走。
      </p>
      <TextField
        label="书名（可留空）"
        placeholder="留空 = 由助手起名，创作卡会给 6 个备选让你挑"
        maxLength={60}
        autoFocus
        disabled={busy || setup.createdId !== null}
        value={setup.title}
        onChange={setup.setTitle}
      />
      <TextArea
        label="故事想法（可留空，越具体越好）"
        placeholder="谁，想要什么，被什么挡住；你最想写的那个场面或反转是什么。没想好就留空，让助手出选题给你挑。"
        hint="留空时助手会先出 3–5 个选题候选（按频道 / 题材、避开你写过的主题），停下来等你挑；有想法就直接写创作卡。"
        maxLength={2000}
        rows={4}
        disabled={busy}
        value={setup.idea}
        onChange={setup.setIdea}
      />
      <LengthChoice
        value={setup.targetWords}
        hint="番茄短故事按一次读完的体量写：默认 8000 字 / 8 节，每节约 1000 字。"
        disabled={busy}
        onPick={setup.setTargetWords}
      />
      <CategoryChoice
        taxonomy={taxonomy}
        channelId={pick.channelId}
        genres={setup.genres}
        genreId={pick.genreId}
        hint={hint}
        disabled={busy}
        onChannel={setup.setChannel}
        onGenre={setup.setGenre}
      />
    </>
  );
}

function Advanced({ setup }: { setup: ShortSetup }) {
  const { busy, taxonomy, pick, knowledge, setKnowledge, auditor, setAuditor } = setup;
  const chosen = pick.tagIds.length;
  return (
    <div>
      <Disclosure summary={`标签（可选，最多 3 个）${chosen > 0 ? ` · 已选 ${chosen}` : ''}`}>
        <ChipGroup label="标签">
          {taxonomy.payload.tags.map(({ id, name }) => (
            <Chip
              key={id}
              pressed={pick.tagIds.includes(id)}
              disabled={busy}
              onClick={() => setup.toggleTag(id)}
            >
              {name}
            </Chip>
          ))}
        </ChipGroup>
      </Disclosure>
      <Disclosure summary="进阶：参考知识与交叉审核">
        <Labelled
          label="参考知识（doc/72 · 默认挂）"
          hint="挂载时：选题、创作卡两步会把知识库里相关的创作方法与市场观察带给助手（每步按内容自动召回）， 选题确认页还能逐条挑、可以全关。助手自己的联网调研和内置写作方法不受影响。"
        >
          <ChipGroup label="参考知识">
            <Chip pressed={knowledge} disabled={busy} onClick={() => setKnowledge(true)}>
              挂载（默认召回）
            </Chip>
            <Chip pressed={!knowledge} disabled={busy} onClick={() => setKnowledge(false)}>
              不挂（全靠助手自己）
            </Chip>
          </ChipGroup>
        </Labelled>
        <Labelled
          label="全篇自检换一位助手（交叉审核 · 可不选）"
          hint="换一位没参与写作的助手审稿，等于第二双眼睛，更容易看出问题；再点一次取消。"
        >
          <ChipGroup label="交叉审核">
            <Chip pressed={!auditor} disabled={busy} onClick={() => setAuditor('')}>
              跟随写作助手 / 分工（默认）
            </Chip>
            {setup.auditors.map(({ ref, name, providerName }) => {
              const key = modelKey(ref);
              return (
                <Chip
                  key={key}
                  pressed={key === auditor}
                  disabled={busy}
                  onClick={() => setAuditor(key === auditor ? '' : key)}
                >
                  {assistantDisplayText(name)}
                  <span className={styles.small}>{assistantDisplayText(providerName)}</span>
                </Chip>
              );
            })}
          </ChipGroup>
        </Labelled>
      </Disclosure>
    </div>
  );
}

function Place({ setup, close }: { setup: ShortSetup; close: () => Promise<boolean> }) {
  const { busy, createdId, storage, isCloud, cloud, cloudError, folder, isBound } = setup;
  return (
    <>
      <Labelled label="存放位置">
        <CloudStorageChoice choice={storage} disabled={busy || createdId !== null} />
      </Labelled>
      {!isCloud && (
        <Labelled label="本机文件夹（短篇文件写在这里）">
          <div className={styles.row}>
            <Button disabled={busy || isBound} onClick={setup.choose}>
              {folder ? '换一个' : '选择文件夹…'}
            </Button>
            {folder ? (
              <code className={styles.path}>{folder}</code>
            ) : (
              <span className={styles.note}>还没选：空文件夹或已有文档的文件夹都可以</span>
            )}
          </div>
        </Labelled>
      )}
      <Labelled label="短篇写作助手">
        <ShortAssistantPicker
          cloud={isCloud}
          cloudModels={cloud.models}
          cloudLoading={cloud.loading}
          value={setup.writer}
          disabled={busy}
          onChange={setup.setWriter}
          onAdd={async () => {
            if (await close()) useApp.getState().setRoute('settings');
          }}
        />
        {isCloud && (
          <p className={styles.note}>
            云端助手执行写作，当前电脑负责推进步骤。云端选题不联网，趋势只能作为未经验证的推断。
          </p>
        )}
        {cloudError && (
          <p className={styles.error} role="alert">
            {cloudError}
          </p>
        )}
      </Labelled>
    </>
  );
}
