import { Drawer } from '../widgets/Drawer';
import { OcrReferencePickerPanel, type OcrReferencePickerPanelProps } from './OcrReferencePickerPanel';

interface OcrReferencePickerProps extends Omit<OcrReferencePickerPanelProps, 'active'> {
  onClose: () => void;
}

/** The picker for a page that wants references of its own. */
export const OcrReferencePicker = ({ onClose, ...panel }: OcrReferencePickerProps) => (
  <Drawer
    title="从 OCR 文本库加入参考"
    subtitle="勾选识别好的文本，按分类写进参考库成为可注入的条目"
    size="sm"
    onClose={onClose}
  >
    <OcrReferencePickerPanel {...panel} />
  </Drawer>
);
