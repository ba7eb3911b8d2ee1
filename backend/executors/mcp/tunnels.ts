/*
 * Keeps a child process running for each executor whose tunnel is on, leading to that executor's
 * local MCP address. Tunnel.start collects the address, the program and the unsealed key, writes a
 * profile and spawns the child; #watch then asks it again and again whether it is ready, and an
 * ended child is started anew after a growing pause. The stored settings say which tunnels should
 * run, the running map holds those that do. Work that waits must check isCurrent afterwards,
 * because a stop or a new start may have overtaken it.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { z } from 'zod';
import { keyHint, serviceKeyPattern } from '../../ai/ai.ts';
import { defineSetting, userDataFile } from '../../core/data/installation.ts';
import { seal, unseal } from '../../core/data/sealed.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { refuse } from '../../core/refusal.ts';
import { callService } from '../../network/services.ts';
import { addressOf } from './server.ts';
import { announceMcp } from './settings.ts';
import { type ProgramFailure, tunnelProgram } from './tunnel-program.ts';

const tunnel = z.object({ tunnelId: z.string(), key: z.string(), on: z.boolean() });
const [getMcpTunnels, storeMcpTunnels] = defineSetting('mcpTunnels', z.record(z.string(), tunnel), {});
/**
 * An executor without a stored tunnel reads as one that is off, so callers need no check of their
 * own.
 */
const configOf = (executor: string) => getMcpTunnels()[executor] ?? { tunnelId: '', key: '', on: false };

type Status = 'start' | 'download' | 'connected' | 'failed';
/** No local address, no program for this computer, a refused key, an ended program, or one that never gets ready. */
type Reason = ProgramFailure | 'mcp' | 'key' | 'stopped' | 'waiting';

const RESTART_MS = 5000;
const LONGEST_RESTART_MS = 5 * 60_000;
const GRACE_MS = 30_000;

/** A tunnel that is on. `#attempt` counts its starts: what an earlier one reports changes nothing any more. */
class Tunnel {
  status: Status = 'start';
  reason: Reason | null = null;
  #attempt = 0;
  #child: ChildProcess | undefined;
  /**
   * Failures in a row, which set the pause before a restart; being connected brings it back to 0.
   */
  #failures = 0;
  /**
   * Set when the program's output tells of a refused key. Until the next start it keeps #watch
   * from reporting "connected" and makes "key" the reason when the child ends.
   */
  #isRefused = false;
  #timers = new Set<NodeJS.Timeout>();

  constructor(readonly executor: string) {}

  async start(): Promise<void> {
    this.#end();
    // Read after #end, which raises the number; read before, this start would count as outdated at
    // once.
    const attempt = this.#attempt;
    const isCurrent = () => this.#attempt === attempt;
    this.#isRefused = false;
    this.#become('start');
    try {
      const address = addressOf(this.executor);
      if (!address) return this.#become('failed', 'mcp');
      const program = await tunnelProgram(() => this.#become('download'));
      // The download may take minutes. Without this check a tunnel stopped meanwhile would still
      // spawn its child.
      if (!isCurrent()) return;
      if ('failure' in program) {
        this.#become('failed', program.failure);
        // Only a failed download is tried again by itself; a wrong checksum or a platform without
        // an archive stays failed until start is called again.
        if (program.failure === 'download') this.#restartLater();
        return;
      }
      const { tunnelId, key } = configOf(this.executor);
      let secret: string;
      try {
        secret = unseal(key);
      } catch {
        return this.#become('failed', 'key');
      }
      this.#become('start');
      this.#run(program.path, this.#writeProfile(tunnelId, address), secret, isCurrent);
    } catch (error) {
      console.error('[mcp tunnel] not started:', (error as Error).message);
      if (!isCurrent()) return;
      this.#become('failed', 'stopped');
      this.#restartLater();
    }
  }

  stop(): void {
    this.#end();
  }

  #run(path: string, profile: string, key: string, isCurrent: () => boolean): void {
    // Not the back end's environment, which holds the secrets of other services.
    const names = ['SystemRoot', 'TEMP', 'TMP', 'TMPDIR', 'PATH', 'HOME', 'USERPROFILE', 'HTTPS_PROXY'];
    // Names that aren't set give undefined, and spawn leaves those out.
    const env = Object.fromEntries(names.map((name) => [name, process.env[name]]));
    const child = spawn(path, ['run', '--profile-file', profile], {
      env: { ...env, CONTROL_PLANE_API_KEY: key },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    this.#child = child;
    console.log(`[mcp tunnel] ${this.executor}: tunnel-client started`);
    for (const output of [child.stdout, child.stderr])
      createInterface({ input: output }).on('line', (line) => {
        if (this.#isRefused || !isCurrent() || !refusal.test(line)) return;
        this.#isRefused = true;
        this.#become('failed', 'key');
      });
    const ended = (how: string) => {
      // "error" and "exit" may both come for one child: the first clears #child, so only one
      // restart is planned. A child killed by #end belongs to an earlier attempt, and its exit is
      // ignored.
      if (!isCurrent() || this.#child !== child) return;
      this.#child = undefined;
      console.log(`[mcp tunnel] ${this.executor}: tunnel-client ended (${how})`);
      this.#become('failed', this.#isRefused ? 'key' : 'stopped');
      this.#restartLater();
    };
    child.on('error', (error) => ended(error.message));
    child.on('exit', (code, signal) => ended(String(signal ?? code)));
    this.#watch(Date.now(), isCurrent);
  }

  /** The program tells by a local address whether it is connected. */
  #watch(startedAt: number, isCurrent: () => boolean): void {
    // The first look comes after a second, then one every two seconds, and every ten once
    // connected. The next is planned only when the last has its answer, so they never overlap.
    this.#later(
      this.status === 'connected' ? 10_000 : startedAt > Date.now() - 1000 ? 1000 : 2000,
      async () => {
        const isReady = await this.#isReady();
        if (!isCurrent() || !this.#child) return;
        // A lost connection shows as "waiting" at once, while a fresh start has 30 seconds. The
        // child keeps running in both cases and is watched further, so it can still become
        // connected.
        if (isReady && !this.#isRefused) {
          this.#failures = 0;
          this.#become('connected');
        } else if (this.#isRefused) this.#become('failed', 'key');
        else if (this.status === 'connected' || Date.now() - startedAt > GRACE_MS)
          this.#become('failed', 'waiting');
        this.#watch(startedAt, isCurrent);
      },
    );
  }

  async #isReady(): Promise<boolean> {
    try {
      const address = readFileSync(this.#file('health.url'), 'utf8').trim().replace(/\/+$/, '');
      if (!/^http:\/\/(127\.0\.0\.1|localhost):\d{1,5}$/.test(address)) return false;
      return (await callService('mcpTunnel', { address, path: '/readyz', timeoutMs: 5000 })).status === 200;
    } catch {
      return false;
    }
  }

  #file(name: string): string {
    return userDataFile('mcp', 'tunnels', this.executor, name);
  }

  /** The key isn't in it: the program gets that from its environment. */
  #writeProfile(tunnelId: string, address: string): string {
    mkdirSync(userDataFile('mcp', 'tunnels', this.executor), { recursive: true });
    // An address left over from an earlier run must not be asked for this one.
    rmSync(this.#file('health.url'), { force: true });
    const values = { tunnel_id: tunnelId, target: address, health_url_file: this.#file('health.url') };
    // A JSON string is also a valid quoted string in YAML, so the backslashes of Windows paths
    // survive.
    const lines = Object.entries(values).map(([name, value]) => `${name}: ${JSON.stringify(value)}\n`);
    // The target address contains the executor's token, hence a file that only its owner may read.
    writeFileAtomic(this.#file('profile.yaml'), lines.join(''), 0o600);
    return this.#file('profile.yaml');
  }

  #restartLater(): void {
    // Gives 5, 10, 20, 40, 80 and 160 seconds, and from the seventh failure on 300 instead of 320.
    const pause = Math.min(RESTART_MS * 2 ** this.#failures++, LONGEST_RESTART_MS);
    this.#later(pause, () => this.start());
  }

  #later(ms: number, work: () => Promise<void>): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      void work();
    }, ms);
    // unref lets the process end although a timer is still waiting.
    this.#timers.add(timer.unref());
  }

  #end(): void {
    // From here on isCurrent is false for whatever the previous start left under way.
    this.#attempt++;
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
    this.#child?.kill();
    this.#child = undefined;
  }

  #become(status: Status, reason: Reason | null = null): void {
    // #watch reports the same state over and over; only a change is announced.
    if (this.status === status && this.reason === reason) return;
    Object.assign(this, { status, reason });
    announceMcp();
  }
}

/**
 * Matches whole words anywhere in a line: "status 401" does, "4010" doesn't.
 */
const refusal = /\b(401|403|unauthori[sz]ed|invalid (api )?key)\b/i;
const running = new Map<string, Tunnel>();
// A child doesn't end with its parent by itself. Exit handlers can't wait for anything, and kill
// doesn't need to.
process.on('exit', stopTunnels);

export function startMcpTunnel(executor: string): void {
  // Stopping first keeps it to one tunnel per executor, and is all that happens when the tunnel is
  // off.
  stopMcpTunnel(executor);
  if (!configOf(executor).on) return;
  const started = new Tunnel(executor);
  running.set(executor, started);
  void started.start();
}

export function stopMcpTunnel(executor: string): void {
  running.get(executor)?.stop();
  running.delete(executor);
}

function startTunnels(): void {
  for (const executor of Object.keys(getMcpTunnels())) startMcpTunnel(executor);
}

function stopTunnels(): void {
  // A Map allows deleting the current key while its keys are being walked through.
  for (const executor of running.keys()) stopMcpTunnel(executor);
}

function forgetTunnel(executor: string): void {
  // Stopped first, or a planned restart could write the profile into the folder again after its
  // removal.
  stopMcpTunnel(executor);
  const { [executor]: _, ...others } = getMcpTunnels();
  storeMcpTunnels(others);
  rmSync(userDataFile('mcp', 'tunnels', executor), { recursive: true, force: true });
}

/**
 * Has the shape of the Companion that runWithMcpServer takes.
 */
export const tunnels = { start: startTunnels, stop: stopTunnels, forget: forgetTunnel };

/** A blank id or key leaves the stored one. */
export function saveMcpTunnel(
  executor: string,
  given: { tunnelId?: string; key?: string; on?: boolean },
): void {
  const known = configOf(executor);
  const tunnelId = given.tunnelId?.trim() || known.tunnelId;
  const key = given.key?.trim();
  if (tunnelId && !/^tunnel_[\w-]{1,200}$/.test(tunnelId)) refuse('tunnel_id_malformed');
  if (key && !serviceKeyPattern.test(key)) refuse('ai_key_malformed');
  const next = { tunnelId, key: key ? seal(key) : known.key, on: given.on ?? known.on };
  // While the tunnel is off, id and key may be saved one at a time.
  if (next.on && !(next.tunnelId && next.key)) refuse('tunnel_incomplete');
  storeMcpTunnels({ ...getMcpTunnels(), [executor]: next });
  // Restarts a running tunnel even if nothing has changed.
  startMcpTunnel(executor);
}

/** How a tunnel does, for everybody. */
export function tunnelStatus(executor: string) {
  const { status = null, reason = null } = running.get(executor) ?? {};
  return { on: configOf(executor).on, status, reason };
}

/**
 * Gives the key only as a hint; one that can't be unsealed gives null, like a missing one.
 */
export function tunnelState(executor: string) {
  const { tunnelId, key } = configOf(executor);
  let hint: string | null = null;
  try {
    const secret = key && unseal(key);
    hint = secret ? keyHint(secret) : null;
  } catch {
    // It must be entered again.
  }
  return { tunnelId, keyHint: hint, ...tunnelStatus(executor) };
}
