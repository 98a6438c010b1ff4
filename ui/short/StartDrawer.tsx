import { useState } from 'react';
import { loadBookProfile } from '../book/book-profile';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { Drawer } from '../widgets/Drawer';
import { NO_CLOUD_MODEL, useCloudModels } from './cloud-models';
import parts from './parts.module.css';
import { ShortAssistantPicker } from './ShortAssistantPicker';
import { parseShortMeta, type ShortBook } from './short-books';

/** Who is to write a story: the model of the service, or the key of a local one. */
export interface ChosenWriter {
  readonly cloudModel?: string;
  readonly writeModel: string;
}

interface StartDrawerProps {
  book: ShortBook;
  isCloud: boolean;
  onStart: (writer: ChosenWriter) => void;
  onClose: () => void;
}

/** Asks who writes a story that has no run yet. */
export function StartDrawer({ book, isCloud, onStart, onClose }: StartDrawerProps) {
  const [meta] = useState(() => parseShortMeta(loadBookProfile(book.workspaceId).short));
  const [writeModel, setWriteModel] = useState(meta?.writeModel ?? '');
  const [wanted, setWanted] = useState(meta?.cloudModel ?? '');
  const { models, loading, failed } = useCloudModels(isCloud);
  const cloudModel = models.some(({ id }) => id === wanted) ? wanted : (models[0]?.id ?? '');
  const isEmpty = isCloud && !loading && !failed && models.length === 0;
  const error = failed ? '读取云端助手失败，请关闭后重试。' : isEmpty && NO_CLOUD_MODEL;
  const footer = (
    <>
      <Button onClick={onClose}>取消</Button>
      <Button
        variant="primary"
        disabled={loading || (isCloud && !cloudModel)}
        onClick={() => onStart({ writeModel, ...(isCloud && { cloudModel }) })}
      >
        开始写
      </Button>
    </>
  );
  return (
    <Drawer
      title="选择短篇写作助手"
      subtitle={`《${book.title}》`}
      size="sm"
      footer={footer}
      onClose={onClose}
    >
      <ShortAssistantPicker
        cloud={isCloud}
        cloudModels={models}
        cloudLoading={loading}
        value={isCloud ? cloudModel : writeModel}
        onChange={isCloud ? setWanted : setWriteModel}
        onAdd={() => {
          onClose();
          useApp.getState().setRoute('settings');
        }}
      />
      {error && (
        <p className={parts.error} role="alert">
          {error}
        </p>
      )}
    </Drawer>
  );
}
