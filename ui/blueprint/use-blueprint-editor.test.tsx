// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { WS } from '../oneclick/testing';
import { BlueprintEditor } from './BlueprintEditor';
import { parseBlueprint, serializeBlueprint } from './blueprint-file';
import { useBlueprintDrawer } from './drawer-store';
import { DrawerFrameContext } from './frame-context';
import { makeBlueprint } from './testing';
import { useBlueprintEditor } from './use-blueprint-editor';

afterEach(() => vi.unstubAllGlobals());

let editor: ReturnType<typeof useBlueprintEditor>;
function Panel() {
  editor = useBlueprintEditor(WS);
  return null;
}

test('what is typed while a field is being saved is still to be saved', async () => {
  let file = serializeBlueprint(makeBlueprint());
  let written = () => {};
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string, { text = '' } = {}) {
      if (channel !== 'file:write') return { text: file };
      file = text;
      await new Promise<void>((done) => {
        written = done;
      });
    },
  });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Panel />));
  await act(async () => editor.edit('world'));
  await act(async () => editor.change({ key: 'world', value: '夜里只许一条船开。' }));
  await act(async () => void editor.save('world', '夜里只许一条船开。'));
  await act(async () => editor.change({ key: 'world', value: '夜里只许一条船开，船家从不问来处。' }));
  await act(async () => written());
  expect(editor.saving).toBe(false);
  expect(parseBlueprint(file).fields.world.value).toBe('夜里只许一条船开。');
  expect(editor.edited?.value).toBe('夜里只许一条船开，船家从不问来处。');

  await act(async () => void editor.save('world', '夜里只许一条船开，船家从不问来处。'));
  await act(async () => written());
  expect(editor.edited).toBeNull();
  act(() => root.unmount());
});

test('a field that was settled elsewhere while it was open is replaced only when its author says so', async () => {
  let file = serializeBlueprint(makeBlueprint());
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string, { text = '' } = {}) {
      if (channel === 'file:write') file = text;
      return { text: file };
    },
  });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Panel />));
  await act(async () => editor.edit('world'));
  await act(async () => editor.change({ key: 'world', value: '夜里只许一条船开。' }));
  const elsewhere = parseBlueprint(file);
  const world = { ...elsewhere.fields.world, value: '手机上写的世界，河上从来没有桥。' };
  file = serializeBlueprint({ ...elsewhere, fields: { ...elsewhere.fields, world } });
  await act(async () => editor.save('world', '夜里只许一条船开。'));
  expect(parseBlueprint(file).fields.world.value).toBe(world.value);
  expect(editor.cardError?.message).toContain(world.value);
  expect(editor.edited?.value).toBe('夜里只许一条船开。');
  await act(async () => editor.save('world', '夜里只许一条船开。'));
  expect(parseBlueprint(file).fields.world.value).toBe('夜里只许一条船开。');
  act(() => root.unmount());
});

test('the length of a blueprint can be changed as long as it is not in the plans, and the starts take it over', async () => {
  let file = serializeBlueprint(makeBlueprint({ wanChars: 30 }));
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string, { text = '' } = {}) {
      if (channel === 'file:write') file = text;
      return { text: file };
    },
  });
  useBlueprintDrawer.setState({ place: { step: 'edit', start: 'notes', wanChars: 200 } });
  const [page, foot] = [document.createElement('div'), document.createElement('div')];
  const root = createRoot(page);
  await act(async () =>
    root.render(
      <DrawerFrameContext value={{ foot, hold: () => {} }}>
        <BlueprintEditor ws={WS} />
      </DrawerFrameContext>,
    ),
  );
  const click = (within: Element, name: string) =>
    act(async () => [...within.querySelectorAll('button')].find((one) => one.textContent === name)!.click());
  expect(page.querySelector('[aria-pressed=true]')?.textContent).toBe('30万');
  expect(page.textContent).toContain('150 章 · 3 卷');
  await click(page, '50万');
  expect(parseBlueprint(file).length).toEqual({ wanChars: 50, chapters: 250, volumes: 5 });
  await click(foot, '回到起点');
  expect(useBlueprintDrawer.getState().place).toEqual({ step: 'launch', start: 'notes', wanChars: 50 });
  act(() => root.unmount());
});
