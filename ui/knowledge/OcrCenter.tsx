import { useState } from 'react';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { IconScan } from '../widgets/icons';
import { PageHead } from '../widgets/PageHead';
import styles from './OcrCenter.module.css';
import { OcrHistoryModal } from './OcrHistoryModal';

/** Recognises pictures on this computer, and shows the archive of all recognised texts. */
export default function OcrCenter() {
  const [busy, setBusy] = useState(false);
  const [refreshSignal, setRefreshSignal] = useState(0);

  async function recognise() {
    if (busy) return;
    setBusy(true);
    try {
      if (await recognisePictures()) setRefreshSignal((signal) => signal + 1);
    } catch (error) {
      useApp.getState().handleError(error);
    } finally {
      setBusy(false);
    }
  }

  return (
    <div className={styles.page}>
      <PageHead
        title="OCR 识别"
        note="macOS Vision 引擎在本机识别，图片不上传；结果与手机共用同一个 OCR 文本库，可多选"
      >
        <Button variant="primary" icon={<IconScan />} busy={busy} onClick={() => void recognise()}>
          {busy ? '识别中…' : '识别图片（存入文本库）'}
        </Button>
      </PageHead>
      <OcrHistoryModal mode="browse" embedded refreshSignal={refreshSignal} />
    </div>
  );
}

/** Lets the user choose pictures and recognises them one after another; answers whether any were chosen. */
async function recognisePictures(): Promise<boolean> {
  const { showToast, handleError } = useApp.getState();
  const { canceled, paths } = await invoke('dialog:open-image', undefined);
  if (canceled || paths.length === 0) return false;
  let recognised = 0;
  let empty = 0;
  for (const path of paths) {
    try {
      const { text } = await invoke('ocr:recognize-local', { path });
      if (text.trim()) recognised += 1;
      else empty += 1;
    } catch (error) {
      handleError(error);
    }
  }
  if (recognised > 0) {
    showToast('ok', `已识别 ${recognised} 张并归档进文本库${empty > 0 ? `；${empty} 张未识别出文字` : ''}`);
  } else if (empty > 0) {
    showToast('hint', '图片里没有识别出文字');
  }
  return true;
}
