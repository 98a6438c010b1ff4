import type { Page } from 'playwright-core';

export interface InputMethod {
  /** Writes a text word by word: each is spelled, shown as marked text, and taken with Space. Enter ends a line. */
  write(text: string): Promise<void>;
  /** Spells a word and stops among its candidates. */
  spell(letters: string): Promise<void>;
  /** A key that is for the candidates. As on a Mac, the page is told its name all the same. */
  press(key: 'ArrowDown' | 'Enter'): Promise<void>;
  take(word: string): Promise<void>;
  /** Escape drops the word. */
  drop(): Promise<void>;
}

/** The signs that an input method puts in place without any candidates, and the words between them. */
const PIECES = /\n|[\p{P}\s]|[^\p{P}\s]{1,3}/gu;

/** Types into a page as a writer with an input method does. */
export async function inputMethod(page: Page): Promise<InputMethod> {
  const session = await page.context().newCDPSession(page);
  const mark = (text: string) =>
    session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });

  /** The page hears of a press that the input method has taken, and of the true key when it is let go. */
  async function key(name: string, code: string, number: number, effect: () => Promise<unknown>) {
    const taken = { key: name, code, windowsVirtualKeyCode: 229 };
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...taken });
    await effect();
    const released = { key: name, code, windowsVirtualKeyCode: number };
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...released });
  }

  const method: InputMethod = {
    async write(text) {
      for (const piece of text.match(PIECES) ?? []) {
        if (piece === '\n') await page.keyboard.press('Enter');
        else if (/[\p{P}\s]/u.test(piece)) await page.keyboard.insertText(piece);
        else {
          await method.spell('ci'.repeat(piece.length));
          await method.take(piece);
        }
      }
    },
    async spell(letters) {
      for (let at = 1; at <= letters.length; at++) {
        const letter = letters[at - 1]!.toUpperCase();
        await key('Process', `Key${letter}`, letter.charCodeAt(0), () => mark(letters.slice(0, at)));
      }
    },
    press: (name) => key(name, name, { ArrowDown: 40, Enter: 13 }[name], async () => {}),
    take: (word) => key(' ', 'Space', 32, () => session.send('Input.insertText', { text: word })),
    drop: () => key('Escape', 'Escape', 27, () => mark('')),
  };
  return method;
}
