import { useWriteWorkspace } from '../book/book-state';
import styles from './OcrIngest.module.css';
import { OcrReferencePickerPanel } from './OcrReferencePickerPanel';

/** Files recognised texts in a reference base, as one of the workshop's ways of research. */
export default function OcrIngest({ active }: { active: boolean }) {
  const { workspaceId } = useWriteWorkspace();
  return (
    <div className={styles.ingest}>
      <p>
        把「OCR 识别」出的参考书 /
        资料原文按分类写进参考库；超长文本会分段保存，同一份文本重复加入会更新对应条目。
        规划时可在「本书参考库」勾选；逐章写作会从个人参考库按主题检索。
      </p>
      <OcrReferencePickerPanel workspaceId={workspaceId} active={active} />
    </div>
  );
}
