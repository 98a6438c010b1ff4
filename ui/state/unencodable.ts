import { codeOf, messageOf } from '../../common/errors';

/** Why a text cannot be saved in the encoding of its file; null for any other failure. */
export const unencodableReason = (error: unknown): string | null =>
  codeOf(error) === 'ENCODING_UNREPRESENTABLE'
    ? messageOf(error).split('；')[0] || '新内容里有原编码无法表示的字符'
    : null;

export const utf8Offer = (reason: string): string =>
  `${reason}。可以改存为 UTF-8（内容不丢，只认原编码的旧软件打开可能乱码）`;
