import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { codeOf } from '../../common/errors';
import { type Service, startService } from './service';

const DEFAULT_PORT = 18640;

function argument(name: string): string | undefined {
  const prefix = `--${name}=`;
  return process.argv.find((one) => one.startsWith(prefix))?.slice(prefix.length);
}

/** The account of this computer: made once, with a password that only its owner can read. */
function ownAccount(service: Service, dataDir: string): { email: string; password: string } {
  const file = join(dataDir, 'account.json');
  const account = readAccount(file) ?? {
    email: 'writer@localhost',
    password: randomBytes(9).toString('base64url'),
  };
  writeFileSync(file, `${JSON.stringify(account, null, 2)}\n`, { mode: 0o600 });
  if (!service.ctx.accounts.byEmail(account.email)) {
    service.createAccount(account.email, account.password, '执笔人');
  }
  return account;
}

function readAccount(file: string): { email: string; password: string } | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  }
}

async function main(): Promise<void> {
  const dataDir = resolve(argument('data') ?? join(homedir(), '.vellicor-service'));
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const service = await startService({ dataDir, port: Number(argument('port') ?? DEFAULT_PORT) });
  console.log(`[service] ${service.url}`);
  const { email, password } = ownAccount(service, dataDir);
  console.log(`[service] 本机账号 ${email}，密码 ${password}`);

  const stop = () => void service.close().finally(() => process.exit(0));
  process.once('SIGINT', stop);
  process.once('SIGTERM', stop);
}

main().catch((error) => {
  console.error('[service]', error);
  process.exitCode = 1;
});
