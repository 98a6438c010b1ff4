import { useEffect } from 'react';
import { toast } from './app-store';

/** While text would be lost with the page, its window is neither closed nor loaded anew. Who quits is asked by the core. */
export function useLeaveGuard(holdsText: boolean, hint = '还有没保存的文字：先保存，再关闭窗口'): void {
  useEffect(() => {
    if (!holdsText) return;
    const askToStay = (event: BeforeUnloadEvent) => {
      event.preventDefault();
      // The window stays without a word of its own.
      if (event.isTrusted) toast('hint', hint);
    };
    window.addEventListener('beforeunload', askToStay);
    return () => window.removeEventListener('beforeunload', askToStay);
  }, [holdsText, hint]);
}
