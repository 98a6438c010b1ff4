import { BACKGROUND, invoke } from './request';

/** Puts a text on the clipboard; answers whether it got there. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await invoke('clipboard:write', { text }, BACKGROUND);
    return true;
  } catch {
    return writeFromPage(text);
  }
}

async function writeFromPage(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
