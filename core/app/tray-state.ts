import { crc32, deflateSync } from 'node:zlib';
import { UP_TO_DATE } from '../../common/records/sync';

const PHASES = {
  error: { color: '#f87171', text: '目录上报出错' },
  blocked: { color: '#fbbf24', text: '需要处理（被接管或删除待确认）' },
  indexing: { color: '#60a5fa', text: '正在更新目录…' },
  scanning: { color: '#60a5fa', text: '扫描中…' },
  paused: { color: '#9ca3af', text: '已暂停' },
  idle: { color: '#4ade80', text: UP_TO_DATE },
  offline: { color: '#6b7280', text: '离线' },
} as const;

/** The combined state of all sync engines. */
export type TrayPhase = keyof typeof PHASES;

export const phaseText = (phase: TrayPhase): string => PHASES[phase].text;
export const phaseColor = (phase: TrayPhase): string => PHASES[phase].color;

/** The phase that needs the user most; the table above stands in that order. */
export function aggregatePhase(phases: readonly TrayPhase[], signedIn: boolean): TrayPhase {
  if (phases.length === 0) return signedIn ? 'idle' : 'offline';
  return (Object.keys(PHASES) as TrayPhase[]).find((phase) => phases.includes(phase)) ?? 'idle';
}

const SIZE = 16;

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}

/** A dot of the colour ("#rrggbb") as a PNG file of 16 × 16 pixels, with a soft rim. */
export function generateTrayPng(color: string): Buffer {
  const rgb = Buffer.from(color.slice(1), 'hex');
  const rows = Buffer.alloc(SIZE * (1 + SIZE * 4));
  for (let y = 0; y < SIZE; y++) {
    for (let x = 0; x < SIZE; x++) {
      const distance = Math.hypot(x - 7.5, y - 7.5);
      if (distance > 6.5) continue;
      const at = y * (1 + SIZE * 4) + 1 + x * 4;
      rgb.copy(rows, at);
      rows[at + 3] = Math.round(255 * Math.min(1, Math.max(0, 7 - distance)));
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(SIZE, 0);
  header.writeUInt32BE(SIZE, 4);
  header.set([8, 6, 0, 0, 0], 8);
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
