import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chownSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { freePorts } from './ports.ts';

const NOBODY = 65_534;
const DEBIAN = '/usr/lib/postgresql';

/**
 * A real PostgreSQL server in a temporary folder, with an empty database "geca". It wants the password from everybody, and
 * speaks in clear until `encrypt` is called.
 */
export async function startPostgres(password: string) {
  const version = readdirSync(DEBIAN).sort((one, other) => Number(other) - Number(one))[0]!;
  // Not the tests' own temporary folder: the server's unprivileged user must reach it.
  const folder = mkdtempSync('/tmp/vuzo-postgres-');
  // It refuses to run as root.
  const as = userInfo().uid === 0 ? { uid: NOBODY, gid: NOBODY } : {};
  const write = (name: string, content: string) => {
    writeFileSync(join(folder, name), content, { mode: 0o600 });
    if ('uid' in as) chownSync(join(folder, name), NOBODY, NOBODY);
  };
  if ('uid' in as) chownSync(folder, NOBODY, NOBODY);
  const [port = 0] = await freePorts(1);
  const user = 'geca_user';
  const env = { PGHOST: '127.0.0.1', PGPORT: String(port), PGUSER: user, PGPASSWORD: password };
  const start = (program: string, options: readonly string[], more = {}) =>
    promisify(execFile)(join(DEBIAN, version, 'bin', program), options, {
      cwd: folder,
      env,
      maxBuffer: 1 << 28,
      ...more,
    });
  /** Runs one of the programs for clients, such as "pg_dump". */
  const run = async (program: string, ...options: string[]) => (await start(program, options)).stdout;
  const query = (text: string, database = 'geca') =>
    run('psql', '-d', database, '-X', '-q', '-A', '-t', '-v', 'ON_ERROR_STOP=1', '-c', text);

  write('password', password);
  const data = join(folder, 'data');
  const login = ['-U', user, '--auth=scram-sha-256', '--pwfile', join(folder, 'password')];
  await start('initdb', ['-D', data, ...login, '--encoding=UTF8', '--no-locale', '--no-sync'], as);
  const settings = [`port=${port}`, 'listen_addresses=127.0.0.1', 'unix_socket_directories=', 'fsync=off'];
  const server = spawn(
    join(DEBIAN, version, 'bin', 'postgres'),
    ['-D', data, ...settings.flatMap((setting) => ['-c', setting])],
    { ...as, cwd: folder, env: {}, stdio: 'ignore' },
  );
  while (!(await query('SELECT 1', 'postgres').catch(() => false))) {
    if (server.exitCode !== null) throw new Error(`PostgreSQL ended with code ${server.exitCode}`);
    await wait(50);
  }
  await query('CREATE DATABASE geca', 'postgres');

  return {
    server: { host: '127.0.0.1', port, database: 'geca', user, password },
    run,
    query,
    /** From now on, only encrypted connections are taken. */
    async encrypt({ key, cert }: { key: string; cert: string }) {
      write('data/server.key', key);
      write('data/server.crt', cert);
      write('data/pg_hba.conf', 'hostssl all all 127.0.0.1/32 scram-sha-256\n');
      await query('ALTER SYSTEM SET ssl = on');
      await query('SELECT pg_reload_conf()');
      while ((await query('SHOW ssl').catch(() => '')).trim() !== 'on') await wait(50);
    },
    async close() {
      const isOver = once(server, 'exit');
      server.kill('SIGINT');
      await isOver;
      rmSync(folder, { recursive: true });
    },
  };
}
