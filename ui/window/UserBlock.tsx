import { useApp } from '../state/app-store';
import { Avatar } from '../widgets/Avatar';
import styles from './UserBlock.module.css';

/** Who is signed in, how the sign-in is kept, and the way out. */
export function UserBlock() {
  const nickname = useApp(({ profile }) => profile?.nickname);
  const inMemory = useApp(({ keychain }) => keychain === 'memory-only');
  const kept = inMemory ? '登录凭据仅存内存：关闭栖墨后要重新登录' : '登录凭据已加密保存';
  return (
    <footer className={styles.user}>
      <Avatar nickname={nickname} />
      <span className={styles.name}>{nickname || '创作者'}</span>
      <span className={styles.dot} data-warn={inMemory} role="img" aria-label={kept} title={kept} />
      <button
        type="button"
        className={styles.out}
        title="退出登录"
        onClick={() => void useApp.getState().logout()}
      >
        退出
      </button>
    </footer>
  );
}
