import { Tabs } from '../widgets/Tabs';

type BookMode = 'long' | 'short';

interface BookModeTabsProps {
  value: BookMode;
  onChange: (value: BookMode) => void;
}

export const BookModeTabs = ({ value, onChange }: BookModeTabsProps) => (
  <Tabs
    label="长篇 / 短篇"
    value={value}
    tabs={[
      { value: 'long', label: '长篇' },
      { value: 'short', label: '短篇' },
    ]}
    onChange={onChange}
  />
);
