import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import styles from './Layer.module.css';
import { closeLayer, focusablesIn, isTopLayer, type LayerKind, type OpenLayer, openLayer } from './layers';

interface LayerProps {
  kind: LayerKind;
  /** Accessible name of the panel. */
  label: string;
  panelClass?: string;
  style?: CSSProperties;
  role?: 'dialog' | 'alertdialog';
  /** False leaves the focus where it is. */
  autoFocus?: boolean;
  panelRef?: Ref<HTMLDivElement>;
  /** Escape while this layer lies on top. */
  onEscape: () => void;
  /** A press on the backdrop itself. */
  onBackdrop: () => void;
  children: ReactNode;
}

/**
 * A modal panel over a backdrop: it keeps the focus while it lies on top and gives it back when it goes.
 * Dialogs, drawers and the text prompt are made of it.
 */
export function Layer({
  kind,
  label,
  panelClass = '',
  style,
  role = 'dialog',
  autoFocus = true,
  panelRef,
  onEscape,
  onBackdrop,
  children,
}: LayerProps) {
  // Read while rendering: a field inside that focuses itself does so before any effect runs.
  const [opener] = useState(() => document.activeElement);
  const [layer, setLayer] = useState<OpenLayer | null>(null);
  const panel = useRef<HTMLDivElement>(null);
  const answerEscape = useRef(onEscape);
  useLayoutEffect(() => {
    answerEscape.current = onEscape;
  });

  useLayoutEffect(() => {
    const opened = openLayer(kind);
    setLayer(opened);
    if (autoFocus && !panel.current?.contains(document.activeElement)) {
      panel.current?.focus({ preventScroll: true });
    }
    return () => {
      closeLayer(opened);
      // Once the panel is gone: by then the focus is either lost, or where somebody wanted it.
      queueMicrotask(() => {
        if (document.activeElement !== document.body) return;
        if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true });
      });
    };
  }, [kind, autoFocus, opener]);

  useEffect(() => {
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.keyCode === 229 || event.defaultPrevented)
        return;
      if (!isTopLayer(layer)) return;
      event.preventDefault();
      answerEscape.current();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [layer]);

  const keepFocus = (event: KeyboardEvent<HTMLDivElement>) => {
    const root = panel.current;
    if (event.key !== 'Tab' || !root?.contains(event.target as Node) || !isTopLayer(layer)) return;
    const stops = focusablesIn(root);
    const first = stops[0] ?? root;
    const last = stops.at(-1) ?? root;
    const at = document.activeElement;
    const wraps = event.shiftKey ? at === first || at === root : at === last;
    if (stops.length > 0 && !wraps) return;
    event.preventDefault();
    (event.shiftKey ? last : first).focus();
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop is a pointer's short way; Escape is the keyboard's.
    <div
      className={`${styles.backdrop} ${styles[kind]}`}
      style={{ zIndex: layer?.z }}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onBackdrop();
      }}
    >
      {/* biome-ignore-start lint/a11y: the role is always one of two kinds of dialog. */}
      <div
        ref={(element) => {
          panel.current = element;
          if (typeof panelRef === 'function') panelRef(element);
          else if (panelRef) panelRef.current = element;
        }}
        className={panelClass}
        style={style}
        role={role}
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={keepFocus}
      >
        {children}
      </div>
      {/* biome-ignore-end lint/a11y: as above. */}
    </div>,
    document.body,
  );
}
