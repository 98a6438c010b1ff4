import type { ClientSettings } from '../../common/records/settings';
import { Card } from '../widgets/Card';
import { Switch } from '../widgets/Switch';
import styles from './BehaviourCard.module.css';
import type { EditSettings } from './use-settings-draft';

const SWITCHES = [
  {
    key: 'minimizeToTray',
    title: '关闭窗口时最小化到系统托盘',
    hint: '保持后台同步与 云端助手 桥接，不中断外部云端助手改写工作流',
  },
  { key: 'launchAtLogin', title: '开机自动启动', hint: '操作系统登录后在后台自动启动栖墨引擎' },
  {
    key: 'explorerContextMenu',
    title: '资源管理器右键快捷菜单 (Windows)',
    hint: '在任意本地文件夹右键直接显示「绑定到栖墨」',
  },
  {
    key: 'showDotFiles',
    title: '显示隐藏文件（以点开头）',
    hint: '在云盘文件浏览器中显示诸如 .gitignore 等系统隐藏文件',
  },
] as const;

export const BehaviourCard = ({ draft, edit }: { draft: ClientSettings; edit: EditSettings }) => (
  <Card title="同步与系统行为" hint="控制本地与云端双向镜像自动化规则">
    {SWITCHES.map(({ key, title, hint }) => (
      <div key={key} className={styles.row}>
        <Switch
          label={title}
          hint={hint}
          checked={draft[key] ?? false}
          onChange={(on) => edit({ [key]: on })}
        />
      </div>
    ))}
  </Card>
);
