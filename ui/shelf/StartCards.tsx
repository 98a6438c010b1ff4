import { useApp } from '../state/app-store';
import { IconArrowRight } from '../widgets/icons';
import type { NewBookTab } from '../workspaces/new-book';
import styles from './StartCards.module.css';

const START_CARDS = [
  { key: 'new', title: '新建一本书', text: '起个书名，选好放在哪个文件夹' },
  { key: 'existing', title: '加入已有的空间', text: '之前建过的空间、别的设备上的书，加进书架就能写' },
  { key: 'plan', title: '一键成书', text: '有个简介就行，助手把大纲、人物一路规划出来' },
] as const;

interface StartCardsProps {
  /** There are spaces that are not on the shelf. */
  hasOthers: boolean;
  onNewBook: (tab: NewBookTab) => void;
}

/** The ways to a first book. */
export function StartCards({ hasOthers, onNewBook }: StartCardsProps) {
  const open = (key: (typeof START_CARDS)[number]['key']) => {
    if (key === 'plan') useApp.getState().openMode('write', 'start-plan');
    else onNewBook(key);
  };
  return (
    <section className={styles.start}>
      <h2>先有一本书，才能开始写</h2>
      <p>一本书就是这台电脑上的一个文件夹，写的东西都存在里面。</p>
      <ul className={styles.cards}>
        {START_CARDS.filter(({ key }) => hasOthers || key !== 'existing').map(({ key, title, text }) => (
          <li key={key}>
            <button type="button" onClick={() => open(key)}>
              <b>
                {title}
                <IconArrowRight size={15} />
              </b>
              <span>{text}</span>
            </button>
          </li>
        ))}
      </ul>
      <p>① 选一本书 → ② 规划大纲 → ③ 开始写作</p>
    </section>
  );
}
