import { invoke } from '../state/request';
import { forgetReply } from './AnnotationReply';

export const DELETE_QUESTION = {
  message: '删除这条批注及其全部讨论记录？此操作不可撤销。',
  okText: '删除',
  danger: true,
};

export async function deleteAnnotation(id: string): Promise<void> {
  await invoke('annotation:delete', { id });
  forgetReply(id);
}
