import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { CodedError } from '../../common/errors';
import type { LocalRecognition } from '../../common/records/ocr';
import type { ApiClient } from '../net/api-client';

const IMAGE_MAX_BYTES = 40 * 1024 * 1024;
const TIME_LIMIT_MS = 120_000;
const ENGINE = 'macos-vision';
const FAILED = 'ERROR: ';

/** Runs in the system's scripting host, which reaches the system's own recogniser. */
const SCRIPT = `ObjC.import('Foundation');
ObjC.import('Vision');

const isMissing = (object) => !object || object.isNil();

function run(argv) {
  const request = $.VNRecognizeTextRequest.alloc.init;
  request.recognitionLevel = 0; // accurate
  request.recognitionLanguages = $(['zh-Hans', 'en-US']);
  request.usesLanguageCorrection = true;
  const picture = $.NSURL.fileURLWithPath(argv[0]);
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions(picture, $.NSDictionary.dictionary);
  const error = $();
  if (!handler.performRequestsError($([request]), error)) {
    return '${FAILED}' + ((!isMissing(error) && ObjC.unwrap(error.localizedDescription)) || '识别失败');
  }
  const results = request.results;
  if (isMissing(results)) return '${FAILED}未取到识别结果';
  const lines = [];
  for (let at = 0; at < results.count; at++) {
    const best = results.objectAtIndex(at).topCandidates(1).firstObject;
    if (!isMissing(best)) lines.push(ObjC.unwrap(best.string));
  }
  return lines.join('\\n');
}
`;

let scriptFile = '';

/** Written once; the system clears its temporary folder now and then. */
async function recognitionScript(): Promise<string> {
  if (scriptFile !== '' && existsSync(scriptFile)) return scriptFile;
  const file = join(tmpdir(), `nimbra-vision-ocr-${randomUUID()}.js`);
  await writeFile(file, SCRIPT, { flag: 'wx', mode: 0o600 });
  scriptFile = file;
  return file;
}

interface Recognised {
  readonly text: string;
  readonly ms: number;
}

/** Reads the text of a picture with the recogniser of macOS. */
export async function visionRecognize(path: string, timeoutMs = TIME_LIMIT_MS): Promise<Recognised> {
  if (process.platform !== 'darwin') {
    throw new CodedError('OCR_ENGINE_UNAVAILABLE', '本机 OCR 引擎仅支持 macOS');
  }
  const started = Date.now();
  const script = await recognitionScript();
  const text = await runRecogniser('osascript', ['-l', 'JavaScript', script, path], timeoutMs);
  return { text, ms: Date.now() - started };
}

/** The text that the recogniser prints. It is killed when it takes too long. */
export function runRecogniser(
  command: string,
  args: readonly string[],
  timeoutMs = TIME_LIMIT_MS,
): Promise<string> {
  return new Promise((done, fail) => {
    const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    let errors = '';
    child.stdout.setEncoding('utf8').on('data', (part) => {
      output += part;
    });
    child.stderr.setEncoding('utf8').on('data', (part) => {
      errors += part;
    });
    const limit = setTimeout(() => {
      child.kill('SIGKILL');
      fail(new Error(`识别超时（${timeoutMs / 1000} 秒）`));
    }, timeoutMs);
    child.on('error', (error) => {
      clearTimeout(limit);
      fail(error);
    });
    child.on('close', (code) => {
      clearTimeout(limit);
      const text = output.replace(/\n$/, '');
      if (code !== 0) fail(new Error(errors.trim() || `osascript 退出码 ${code}`));
      else if (text.startsWith(FAILED)) fail(new Error(text.slice(FAILED.length)));
      else done(text);
    });
  });
}

/** Recognises a picture of this computer and puts its text, never the picture, into the account's archive. */
export async function recognizeLocal(
  api: Pick<ApiClient, 'submitOcrClientResult'>,
  path: string,
  recognize: (path: string) => Promise<Recognised> = visionRecognize,
): Promise<LocalRecognition> {
  const stats = path === '' ? null : await stat(path).catch(() => null);
  if (!stats) throw new CodedError('NOT_FOUND', '图片文件不存在');
  if (!stats.isFile()) throw new CodedError('INVALID_ARGUMENT', '不是文件');
  if (stats.size > IMAGE_MAX_BYTES) throw new CodedError('INVALID_ARGUMENT', '图片超过 40MB 上限');
  const { text: raw, ms } = await recognize(path);
  const text = raw.trim();
  const found = { text, charCount: text.length, engine: ENGINE, ms } as const;
  if (text === '') return { ...found, archived: false };
  const { taskId } = await api.submitOcrClientResult({
    sourceFileName: basename(path),
    textContent: text,
    modelManifest: JSON.stringify({ engine: ENGINE }),
    durationMs: ms,
  });
  return { ...found, archived: true, taskId };
}
