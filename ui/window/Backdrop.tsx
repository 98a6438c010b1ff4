import { useEffect, useState } from 'react';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import styles from './Backdrop.module.css';

/** The picture that the user has chosen to lie behind the window, under a veil of the theme's colour. */
export function Backdrop() {
  const settings = useApp((app) => app.settings);
  const file = settings?.bgImage ?? '';
  const dim = settings?.bgDim ?? 72;
  const [picture, setPicture] = useState('');

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new picture may have the name of the old one, so every change of the settings reads it anew.
  useEffect(() => {
    if (!file) {
      setPicture('');
      return;
    }
    let current = true;
    const show = (dataUrl: string) => current && setPicture(dataUrl);
    invoke('settings:bg-data', {}, BACKGROUND).then(
      ({ dataUrl }) => show(dataUrl),
      () => show(''),
    );
    return () => {
      current = false;
    };
  }, [file, settings]);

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
