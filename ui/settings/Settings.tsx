/*
 * Builds the settings page: a list of sections and, next to it, the cards of the one picked. The
 * draft comes from one hook called here, above the section switch, so an unsaved edit made under
 * one section is still there after a visit to another, and the single save button in the head
 * stores it. The appearance and behaviour cards share that draft; the cards of the other sections
 * are rendered without it. A route hint in the app store can also pick the section from outside.
 */
import { useEffect, useRef, useState } from 'react';
import { useApp } from '../state/app-store';
import { bridge, invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { type Icon, IconHardDrive, IconLaptop, IconRobot, IconSettings, IconShield } from '../widgets/icons';
import { PageHead } from '../widgets/PageHead';
import { AboutCard, type UpdateCheck } from './AboutCard';
import { AiCostCard } from './AiCostCard';
import { AppearanceCard } from './AppearanceCard';
import { ApprovalDevicesCard } from './ApprovalDevicesCard';
import { BehaviourCard } from './BehaviourCard';
import { DevicesCard } from './DevicesCard';
import { FeedbackCard } from './FeedbackCard';
import { AgentProvidersPanel } from './providers/AgentProvidersPanel';
import styles from './Settings.module.css';
import { TrafficCard } from './TrafficCard';
import { useLoad } from './use-load';
import { useSettingsDraft } from './use-settings-draft';

/**
 * Also the type of the page's `current` state. A new id needs an entry in SETTINGS_SECTIONS and a
 * branch in the page's content, else its heading stands over an empty area.
 */
type SectionId = 'general' | 'agent' | 'usage' | 'security' | 'devices';

interface Section {
  readonly id: SectionId;
  readonly label: string;
  readonly caption: string;
  readonly description: string;
  readonly icon: Icon;
}

/**
 * The order here is the order of the buttons in the list. The type doesn't force an entry for each
 * SectionId, yet the page looks one up without a check, so an id left out would throw on
 * `section.label`.
 */
const SETTINGS_SECTIONS: readonly Section[] = [
  {
    id: 'general',
    label: '通用',
    caption: '外观与系统',
    description: '调整界面风格、启动方式与同步偏好。',
    icon: IconSettings,
  },
  {
    id: 'agent',
    label: '云端助手',
    caption: '助手与连接',
    description: '管理助手、运行权限和云端连接。',
    icon: IconRobot,
  },
  {
    id: 'usage',
    label: '数据与用量',
    caption: '积分与流量',
    description: '查看云端助手积分与文件传输流量。',
    icon: IconHardDrive,
  },
  {
    id: 'security',
    label: '安全与关于',
    caption: '审批与诊断',
    description: '管理审批设备、查看版本信息或提交反馈。',
    icon: IconShield,
  },
  {
    id: 'devices',
    label: '设备管理',
    caption: '登录设备',
    description: '查看并管理已登录的设备。',
    icon: IconLaptop,
  },
];

/** The settings of this computer, and what belongs to the account. */
export default function Settings() {
  const { draft, edit, isChanged, save, saving } = useSettingsDraft();
  const [current, setCurrent] = useState<SectionId>('general');

  // Null while the loading state is shown, since the element is only rendered once there is a
  // draft; hence the `?.` where it is used.
  const top = useRef<HTMLDivElement>(null);
  const show = (id: SectionId) => {
    // Picking goes back to the top, so that a section chosen from far down a long one isn't opened
    // in its middle.
    setCurrent(id);
    top.current?.scrollIntoView();
  };

  const hint = useApp(({ routeHint }) => routeHint);
  useEffect(() => {
    // Runs on mount and again whenever the hint changes, so it also works while the page is
    // already open. A hint for another route or another mode is left as it is.
    if (hint?.route !== 'settings' || hint.mode !== 'usage') return;
    useApp.getState().takeRouteHint('settings');
    setCurrent('usage');
  }, [hint]);

  // A zoom that was only tried doesn't outlive the page.
  useEffect(() => () => bridge()?.setZoomFactor?.(useApp.getState().settings?.uiZoom ?? 1), []);

  // Held here and not in AboutCard, because that card is unmounted as soon as another section is
  // picked and would lose the result of the check.
  const [update, setUpdate] = useState<UpdateCheck | null>(null);
  const { data: versions } = useLoad(() => invoke('app:versions'));

  // Has to stay below all hooks: React needs the same hooks in the same order on each render, and
  // this return is taken only until the draft is there.
  if (!draft) return <EmptyState kind="loading" title="正在加载设置…" />;
  const section = SETTINGS_SECTIONS.find(({ id }) => id === current)!;
  return (
    <div ref={top} className={styles.page}>
      <PageHead className={styles.head} title="偏好设置" note="把栖墨调整成适合你的工作方式">
        <Button variant={isChanged ? 'primary' : 'secondary'} busy={saving} onClick={save}>
          {saving ? '保存中…' : '保存设置'}
        </Button>
      </PageHead>
      <div className={styles.body}>
        <SectionList current={current} onPick={show} />
        <div className={styles.content}>
          <header className={styles.about}>
            <p className={styles.path}>偏好设置 / {section.label}</p>
            <h2>{section.label}</h2>
            <p>{section.description}</p>
          </header>
          {current === 'general' && (
            <>
              <AppearanceCard draft={draft} edit={edit} />
              <BehaviourCard draft={draft} edit={edit} />
            </>
          )}
          {current === 'agent' && <AgentProvidersPanel />}
          {current === 'usage' && (
            <>
              <AiCostCard />
              <TrafficCard />
            </>
          )}
          {current === 'security' && (
            <>
              <ApprovalDevicesCard />
              <AboutCard versions={versions} update={update} onUpdate={setUpdate} />
              <FeedbackCard />
            </>
          )}
          {current === 'devices' && <DevicesCard />}
        </div>
      </div>
    </div>
  );
}

interface SectionListProps {
  current: SectionId;
  onPick: (id: SectionId) => void;
}

/**
 * Keeps no state of its own: `current` marks the open section, also for screen readers through
 * aria-current, and a click only reports the id upwards.
 */
const SectionList = ({ current, onPick }: SectionListProps) => (
  <nav className={styles.sections} aria-labelledby="settings-sections">
    <h2 id="settings-sections">设置分类</h2>
    <ul>
      {SETTINGS_SECTIONS.map(({ id, label, caption, icon: Glyph }) => (
        <li key={id}>
          <button
            type="button"
            className={styles.section}
            aria-current={id === current ? 'page' : undefined}
            onClick={() => onPick(id)}
          >
            <Glyph size={17} />
            <span>
              <b>{label}</b>
              <span className={styles.caption}>{caption}</span>
            </span>
          </button>
        </li>
      ))}
    </ul>
  </nav>
);
