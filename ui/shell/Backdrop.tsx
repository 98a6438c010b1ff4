import { useEffect, useState } from 'react';
import { useApp } from './app-store';
import styles from './Backdrop.module.css';
import { invoke } from './request';

/** The picture that the user has chosen to lie behind the window, under a veil of the theme's colour. */
export function Backdrop() {
  const file = useApp(({ settings }) => settings?.bgImage ?? '');
  const dim = useApp(({ settings }) => settings?.bgDim ?? 72);
  const [picture, setPicture] = useState('');

  useEffect(() => {
    setPicture('');
    if (!file) return;
    let current = true;
    invoke('settings:bg-data', {}, { background: true }).then(
      ({ dataUrl }) => current && setPicture(dataUrl),
      () => {},
    );
    return () => {
      current = false;
    };
  }, [file]);

  // Surfaces let a little of the picture through.
  useEffect(() => {
    document.documentElement.toggleAttribute('data-background', picture !== '');
  }, [picture]);

  if (!picture) return null;
  return (
    <div className={styles.backdrop} aria-hidden>
      <img src={picture} alt="" />
      <div className={styles.veil} style={{ opacity: dim / 100 }} />
    </div>
  );
}
