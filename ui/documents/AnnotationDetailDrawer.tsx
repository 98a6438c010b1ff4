import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { Drawer } from '../widgets/Drawer';

interface AnnotationDetailDrawerProps {
  title: string;
  subtitle: string;
  headerAction?: ReactNode;
  onClose: () => void;
  children: ReactNode;
}

const CLOSE = '关闭全文抽屉';

/** One annotation at full length. */
export function AnnotationDetailDrawer({
  title,
  subtitle,
  headerAction,
  onClose,
  children,
}: AnnotationDetailDrawerProps) {
  const body = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const panel = body.current?.closest('[role="dialog"]');
    panel?.querySelector<HTMLElement>(`[aria-label="${CLOSE}"]`)?.focus({ preventScroll: true });
  }, []);
  return (
    <Drawer
      title={title}
      subtitle={subtitle}
      headerExtra={headerAction}
      closeLabel={CLOSE}
      bodyRef={body}
      onClose={onClose}
    >
      {children}
    </Drawer>
  );
}
