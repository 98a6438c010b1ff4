// @vitest-environment happy-dom
import { act, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useFollowEnd } from './use-follow-end';

function Box({ hasText }: { hasText: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  useFollowEnd(box, hasText);
  return (
    <div ref={box}>
      <p />
    </div>
  );
}

test('a growing text shows its end, until its reader scrolls up; what stands there before it shows its top', async () => {
  let grown = () => {};
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(onResize: () => void) {
        grown = onResize;
      }
      observe() {}
      disconnect() {}
    },
  );
  const page = document.createElement('div');
  const root = createRoot(page);
  await act(async () => root.render(<Box hasText={false} />));
  const box = page.firstElementChild as HTMLElement;
  const scroll = () => act(() => void box.dispatchEvent(new Event('scroll')));
  const grow = (height: number) => {
    Object.defineProperty(box, 'scrollHeight', { value: height, configurable: true });
    grown();
    scroll();
    return box.scrollTop;
  };
  expect(grow(400)).toBe(0);
  await act(async () => root.render(<Box hasText />));
  expect(box.scrollTop).toBe(400);
  expect(grow(500)).toBe(500);
  expect(grow(900)).toBe(900);
  box.scrollTop = 300;
  scroll();
  expect(grow(1200)).toBe(300);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
