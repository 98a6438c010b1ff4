import { useBaseEntries, useReferenceBases } from './use-reference-bases';

const PREFERRED = /素材|文风|style/i;
const QUESTION = {
  title: '新建参考库',
  label: '参考库名称',
  defaultValue: '素材工坊 · 文风',
  okText: '创建',
};

export type StyleBases = ReturnType<typeof useStyleBases>;

/** The bases that a style can go into, with what the chosen one holds. */
export function useStyleBases(active: boolean, workspaceId: string, savedAs: string) {
  const bases = useReferenceBases(active, {
    workspaceId,
    preferred: PREFERRED,
    question: QUESTION,
    created: '参考库已创建',
  });
  const entries = useBaseEntries(active, bases.baseId, savedAs);
  return { ...bases, entries };
}
