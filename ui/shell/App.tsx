import { Suspense, useEffect } from 'react';
import styles from './App.module.css';
import { useApp } from './app-store';
import { useAppearance } from './appearance';
import { EmptyState } from './EmptyState';
import { IconNimbraLogo } from './icons';
import { Login } from './Login';
import { MainWindow } from './MainWindow';
import { WINDOW_PAGES } from './nav';
import { Spinner } from './Spinner';
import { ToastHost } from './ToastHost';
import { TopLoadingBar } from './TopLoadingBar';
import {
  IS_AGENT_CENTER_WINDOW,
  IS_AGENT_LIVE_WINDOW,
  IS_COMPOSER_WINDOW,
  IS_DOC_WINDOW,
} from './window-kind';

/** The root of every window: it decides what this window shows and keeps it in step with the core. */
export function App() {
  useAppearance();
  useEffect(() => {
    void useApp.getState().boot();
  }, []);
  return (
    <Suspense fallback={<EmptyState kind="loading" title="正在打开…" />}>
      <WindowContent />
    </Suspense>
  );
}

function WindowContent() {
  const booted = useApp((app) => app.booted);
  const authenticated = useApp((app) => app.authenticated);
  if (IS_AGENT_LIVE_WINDOW) return <WINDOW_PAGES.agentLive />;
  if (IS_AGENT_CENTER_WINDOW && booted) return <WINDOW_PAGES.agentCenter />;
  if (IS_DOC_WINDOW) return <WINDOW_PAGES.document />;
  if (IS_COMPOSER_WINDOW) return <WINDOW_PAGES.composer />;
  return (
    <>
      <TopLoadingBar />
      {!booted ? <BootCard /> : authenticated ? <MainWindow /> : <Login />}
      <ToastHost />
    </>
  );
}

const BootCard = () => (
  <main className={styles.boot} aria-busy="true">
    <IconNimbraLogo size={34} />
    <h1>栖墨 Vellicor</h1>
    <p>正在初始化本地镜像与云端服务…</p>
    <Spinner size={20} />
  </main>
);
