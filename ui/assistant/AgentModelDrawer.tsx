import { Drawer } from '../widgets/Drawer';
import { type ModelChoiceProps, ModelPickerBody } from './ModelPickerCards';

interface AgentModelDrawerProps extends ModelChoiceProps {
  onClose: () => void;
  open: boolean;
  title?: string;
  subtitle?: string;
}

export const AgentModelDrawer = ({
  open,
  title = '选择默认助手',
  subtitle = '点卡片即选中并关闭 · 卡片下方是助手简介',
  onSelect,
  onClose,
  ...choice
}: AgentModelDrawerProps) =>
  open && (
    <Drawer title={title} subtitle={subtitle} onClose={onClose}>
      <ModelPickerBody
        {...choice}
        onSelect={(key) => {
          onSelect(key);
          onClose();
        }}
      />
    </Drawer>
  );
