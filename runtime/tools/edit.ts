import { z } from 'zod';
import { toLf } from '../../common/text';
import { displayOf, openToChange, resultOf, saveText } from './text-files';
import { inFolder, type ToolContext, type ToolResult, tool } from './tool';

const replacement = z.object({
  old_string: z.string().min(1).describe('要换掉的原文，与文件逐字相同，不带行号'),
  new_string: z.string().describe('换成的新文字'),
  replace_all: z.boolean().optional().describe('换掉所有相同的地方；默认原文必须只出现一次'),
});
type Replacement = z.infer<typeof replacement>;

function replaceIn(text: string, edit: Replacement): string {
  const [before, after] = [toLf(edit.old_string), toLf(edit.new_string)];
  if (before === after) throw new Error('新旧文字相同，没有修改');
  const pieces = text.split(before);
  if (pieces.length === 1) {
    throw new Error(`文件里没有这段原文，请先用 Read 看清楚再改：${before.slice(0, 80)}`);
  }
  if (pieces.length > 2 && !edit.replace_all) {
    throw new Error(`这段原文出现了 ${pieces.length - 1} 次，请多带一些上下文，或用 replace_all`);
  }
  return pieces.join(after);
}

async function editFile(
  given: string,
  edits: readonly Replacement[],
  context: ToolContext,
): Promise<ToolResult> {
  const path = inFolder(context, given);
  const file = await openToChange(context, path);
  const text = edits.reduce(replaceIn, file.text);
  await saveText(context, path, file, text);
  const display = displayOf(file.text, text);
  return { content: resultOf(file.text, display), display };
}

const file_path = z.string().min(1).describe('文件路径');

export const Edit = tool({
  kind: 'writes',
  description: '在文件里把一段原文换成新文字。',
  input: replacement.extend({ file_path }),
  run: (input, context) => editFile(input.file_path, [input], context),
});

export const MultiEdit = tool({
  kind: 'writes',
  description: '对一个文件依次做多处替换；有一处不成，就一处也不改。',
  input: z.object({ file_path, edits: z.array(replacement).min(1) }),
  run: (input, context) => editFile(input.file_path, input.edits, context),
});

interface Notebook {
  cells: { id?: string; cell_type: string; source: string | string[]; [field: string]: unknown }[];
}

export const NotebookEdit = tool({
  kind: 'writes',
  description: '修改笔记本文件（.ipynb）里的一个单元格。',
  input: z.object({
    notebook_path: z.string().min(1),
    cell_id: z.string().optional().describe('单元格的 id，或从 0 数起的序号；插入时新单元格在它后面'),
    new_source: z.string(),
    cell_type: z.enum(['code', 'markdown']).optional(),
    edit_mode: z.enum(['replace', 'insert', 'delete']).optional(),
  }),
  async run({ notebook_path, cell_id, new_source, cell_type, edit_mode = 'replace' }, context) {
    const path = inFolder(context, notebook_path);
    const file = await openToChange(context, path);
    const notebook = JSON.parse(file.text) as Notebook;
    const byId = notebook.cells.findIndex((cell) => cell.id !== undefined && cell.id === cell_id);
    const at = byId >= 0 ? byId : Number(cell_id ?? (edit_mode === 'insert' ? -1 : Number.NaN));
    if (edit_mode === 'insert') {
      const type = cell_type ?? 'code';
      const outputs = type === 'code' ? { execution_count: null, outputs: [] } : {};
      notebook.cells.splice(at + 1, 0, { cell_type: type, metadata: {}, source: new_source, ...outputs });
    } else {
      const cell = notebook.cells[at];
      if (!cell) throw new Error('没有这个单元格');
      if (edit_mode === 'delete') notebook.cells.splice(at, 1);
      else notebook.cells[at] = { ...cell, source: new_source, cell_type: cell_type ?? cell.cell_type };
    }
    const text = `${JSON.stringify(notebook, null, 1)}\n`;
    await saveText(context, path, file, text);
    const display = displayOf(file.text, text);
    return { content: resultOf(file.text, display), display };
  },
});
