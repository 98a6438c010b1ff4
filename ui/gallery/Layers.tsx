import { useState } from 'react';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { Drawer, type DrawerSize, useDrawerConfirm } from '../widgets/Drawer';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconBook } from '../widgets/icons';
import { askText } from '../widgets/prompt';
import { SelectPopover } from '../widgets/SelectPopover';
import { StepBar } from '../widgets/StepBar';
import { TextField } from '../widgets/TextField';
import styles from './Gallery.module.css';
import { Sample, Section } from './Sample';

const DANGER = {
  title: '删除「第七章 旧信」？',
  message: '文件会移到回收站，批注一并删除。',
  okText: '删除',
  danger: true,
};

export function Layers() {
  const [dialog, setDialog] = useState(false);
  const [drawers, setDrawers] = useState<readonly DrawerSize[]>([]);
  const [answer, setAnswer] = useState('');
  const { ask, bar, pending } = useInlineConfirm();
  const showToast = useApp((app) => app.showToast);
  const close = () => setDrawers(drawers.slice(0, -1));

  return (
    <Section title="弹出层">
      <Sample title="Dialog、Drawer、askText">
        <Button onClick={() => setDialog(true)}>对话框</Button>
        <Button onClick={() => setDrawers(['lg'])}>抽屉</Button>
        <Button
          onClick={async () =>
            setAnswer(
              (await askText({ title: '改书名', label: '书名', defaultValue: '雨夜归人' })) ?? '已取消',
            )
          }
        >
          问一句
        </Button>
        <span role="status">{answer}</span>
      </Sample>
      <Sample title="ToastHost、TopLoadingBar">
        <Button onClick={() => showToast('ok', '已保存第 12 章')}>完成</Button>
        <Button onClick={() => showToast('hint', '先选一本书')}>提示</Button>
        <Button onClick={() => showToast('err', '没能保存：磁盘已满。腾出空间后再保存一次。')}>失败</Button>
        <Button onClick={() => invoke('app:versions')}>等一会儿</Button>
      </Sample>
      <Sample title="useInlineConfirm" stack>
        <div className={styles.row}>
          <Button disabled={pending} onClick={() => ask(DANGER)}>
            删除一章
          </Button>
          <Button disabled={pending} onClick={() => ask({ message: '按这份大纲重新排第 8 到 12 章？' })}>
            重排大纲
          </Button>
        </div>
        {bar}
      </Sample>

      {dialog && (
        <Dialog
          title="绑定文件夹"
          icon={<IconBook />}
          onClose={() => setDialog(false)}
          footer={
            <>
              <Button onClick={() => setDialog(false)}>取消</Button>
              <Button variant="primary" onClick={() => setDialog(false)}>
                确认由本机托管
              </Button>
            </>
          }
        >
          文件内容始终留在这台电脑上，不会上传到云端；服务端只记录目录结构。
        </Dialog>
      )}
      {drawers.map((size, at) => (
        <SampleDrawer
          // biome-ignore lint/suspicious/noArrayIndexKey: drawers only stack.
          key={at}
          size={size}
          onClose={close}
          onMore={() => setDrawers([...drawers, 'sm'])}
        />
      ))}
    </Section>
  );
}

function SampleDrawer({
  size,
  onClose,
  onMore,
}: {
  size: DrawerSize;
  onClose: () => void;
  onMore: () => void;
}) {
  const [step, setStep] = useState(0);
  return (
    <Drawer
      title="新建一本书"
      subtitle="先定下名字和题材，别的以后都能改"
      icon={<IconBook />}
      size={size}
      onClose={onClose}
      subhead={
        <StepBar
          label="新建一本书的步骤"
          steps={[{ label: '书名与题材' }, { label: '存放位置' }, { label: '简介', disabled: true }]}
          current={step}
          onPick={setStep}
        />
      }
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button variant="primary" onClick={onClose}>
            创建
          </Button>
        </>
      }
    >
      <DrawerForm onMore={onMore} />
    </Drawer>
  );
}

function DrawerForm({ onMore }: { onMore: () => void }) {
  const [title, setTitle] = useState('');
  const [genre, setGenre] = useState('xuanyi');
  const ask = useDrawerConfirm();
  return (
    <div className={styles.stack}>
      <TextField label="书名" value={title} onChange={setTitle} placeholder="可以先空着" />
      <SelectPopover
        label="题材"
        value={genre}
        onChange={setGenre}
        options={[
          { value: 'xuanyi', label: '悬疑' },
          { value: 'guyan', label: '古言' },
          { value: 'kehuan', label: '科幻' },
        ]}
      />
      <div className={styles.row}>
        <Button onClick={onMore}>再开一层</Button>
        <Button onClick={() => ask(DANGER)}>在抽屉里确认</Button>
      </div>
    </div>
  );
}
