import { useState } from 'react';
import { Drawer } from '../widgets/Drawer';
import { OcrReferencePickerPanel, type OcrReferencePickerPanelProps } from './OcrReferencePickerPanel';

interface OcrReferencePickerProps extends Omit<OcrReferencePickerPanelProps, 'active' | 'onBusy'> {
  onClose: () => void;
}

/** The picker for a page that wants references of its own. */
export function OcrReferencePicker({ onClose, ...panel }: OcrReferencePickerProps) {
  const [busy, setBusy] = useState(false);
  return (
    <Drawer
      title="从 OCR 文本库加入参考"
      subtitle="勾选识别好的文本，按分类写进参考库成为可注入的条目"
      size="sm"
      dismissible={!busy}
      onClose={onClose}
    >
      <OcrReferencePickerPanel {...panel} onBusy={setBusy} />
    </Drawer>
  );
}
