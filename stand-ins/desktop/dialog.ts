import { EventEmitter } from 'node:events';
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { BrowserWindow } from './browser-window';
import { showDialog } from './dialog-window';
import { isReady } from './screen';
import { switches } from './switches';

type Question =
  | { kind: 'message'; options: MessageBoxOptions }
  | { kind: 'open'; options: OpenDialogOptions }
  | { kind: 'save'; options: SaveDialogOptions }
  | { kind: 'error'; options: { title: string; message: string } };

/** The label of the pressed button, the chosen paths, or nothing when dismissed. */
export interface Answer {
  button?: string;
  paths?: string[];
}

export interface OpenQuestion {
  id: number;
  kind: Question['kind'];
  options: Question['options'];
  answer(answer: Answer): void;
}

/** The dialogs on the screen, oldest first; "opened" tells of a new one. */
export const questions = Object.assign(new EventEmitter(), { open: [] as OpenQuestion[] });
let lastId = 0;

function ask({ kind, options }: Question): Promise<Answer> {
  return new Promise((done) => {
    const question: OpenQuestion = {
      id: ++lastId,
      kind,
      options,
      answer(answer) {
        if (!questions.open.includes(question)) return;
        questions.open = questions.open.filter((one) => one !== question);
        done(answer);
      },
    };
    questions.open.push(question);
    questions.emit('opened', question);
    if (switches.control) return;
    if (!switches.headless && isReady()) {
      showDialog(question).catch((error) => {
        console.error('[desktop]', error);
        question.answer({});
      });
      return;
    }
    const { title = '', message = '' } = options;
    console.log(`[desktop] nobody can answer here: ${[title, message].filter(Boolean).join(': ')}`);
    question.answer({});
  });
}

/** The window that a dialog belongs to may come first. */
const optionsOf = <T>(args: unknown[]): T => (args[0] instanceof BrowserWindow ? args[1] : args[0]) as T;

export const dialog = {
  async showMessageBox(...args: unknown[]): Promise<MessageBoxReturnValue> {
    const options = optionsOf<MessageBoxOptions>(args);
    const { button } = await ask({ kind: 'message', options });
    const pressed = options.buttons?.indexOf(button ?? '') ?? 0;
    return { response: pressed >= 0 ? pressed : (options.cancelId ?? 0), checkboxChecked: false };
  },
  async showOpenDialog(...args: unknown[]): Promise<OpenDialogReturnValue> {
    const { paths = [] } = await ask({ kind: 'open', options: optionsOf<OpenDialogOptions>(args) });
    return { canceled: paths.length === 0, filePaths: paths };
  },
  async showSaveDialog(...args: unknown[]): Promise<SaveDialogReturnValue> {
    const { paths = [] } = await ask({ kind: 'save', options: optionsOf<SaveDialogOptions>(args) });
    return { canceled: paths.length === 0, filePath: paths[0] ?? '' };
  },
  showErrorBox(title: string, message: string): void {
    console.error(`${title}\n${message}`);
    void ask({ kind: 'error', options: { title, message } });
  },
} satisfies Pick<Dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>;
