import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { type ModelChoiceProps, ModelPickerBody } from './ModelPickerCards';
import styles from './ModelPickerCards.module.css';

interface AgentModelPickerModalProps extends ModelChoiceProps {
  onClose: () => void;
}

export const AgentModelPickerModal = ({ onSelect, onClose, ...choice }: AgentModelPickerModalProps) => (
  <Dialog title="选择助手型号" width={560} onClose={onClose} footer={<Button onClick={onClose}>关闭</Button>}>
    <p className={styles.hint}>点卡片即选中并返回 · 卡片下方是助手简介</p>
    <ModelPickerBody
      {...choice}
      onSelect={(key) => {
        onSelect(key);
        onClose();
      }}
    />
  </Dialog>
);
