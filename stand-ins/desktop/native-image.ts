import type { NativeImage as ElectronNativeImage } from 'electron';
import { decodeToPng } from './image-decoder';

type Known = Pick<ElectronNativeImage, 'isEmpty' | 'toPNG' | 'toDataURL' | 'getSize'>;

export class NativeImage implements Known {
  readonly #source: Buffer;
  #png: Buffer | null = null;

  constructor(source: Buffer) {
    this.#source = source;
  }

  toPNG(): Buffer {
    this.#png ??= decodeToPng(this.#source);
    return this.#png;
  }

  isEmpty(): boolean {
    return this.toPNG().length === 0;
  }

  getSize(): { width: number; height: number } {
    const png = this.toPNG();
    return png.length === 0
      ? { width: 0, height: 0 }
      : { width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`;
  }
}

export const nativeImage = {
  createFromBuffer: (buffer: Buffer) => new NativeImage(buffer),
};
