import { once } from 'node:events';
import { createServer, type RequestListener, type Server } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { isDemoDoctor } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDoctorName, getIsClient, getIsServer, heldDoctors } from '../core/data/installation.ts';
import { announce, type Change, type ChangeKind, onChange } from '../core/events.ts';
import type { Lifecycle } from '../core/feature.ts';
import type { Operations } from '../core/operation.ts';
import { isService } from '../core/processes/service-mode.ts';
import { Refusal } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import {
  addPorts,
  getMultiPorts,
  getMultiPortsConfigPath,
  otherPorts,
  type PracticeServerPort,
  servedPorts,
  setMultiPortsConfig,
} from '../network/ports.ts';
import { attachEventHub, type EventHub } from './event-hub.ts';
import { keepAwake } from './other-computers.ts';
import type { RunOperation } from './practice-app.ts';

/** Why a doctor can't be served, or why none can: the ports file is unreadable. */
export interface ServerStartFailure {
  reason: string;
  /** Of a refusal, for its text. */
  detail?: Refusal['detail'];
  doctorName: string;
  path?: string;
  port?: number;
}

interface Served extends PracticeServerPort {
  server: Server;
  hub: EventHub;
}

const served = new Map<DoctorCode, Served>();
let failures: ServerStartFailure[] = [];
export const serverStartFailures = (): readonly ServerStartFailure[] => failures;

/** Loads the HTTP framework and builds the routes on first use: most computers serve nobody. */
let loadApp: () => Promise<(port: PracticeServerPort) => RequestListener>;

/** Serves this installation's doctors to the other workstations as long as it has that role. */
export function practiceServer(operations: Operations, run: RunOperation): Lifecycle {
  const stops: (() => void)[] = [];
  return {
    start() {
      let app: ReturnType<typeof loadApp> | undefined;
      loadApp = () => {
        app ??= import('./practice-app.ts').then(({ createPracticeApp }) =>
          createPracticeApp(operations, run),
        );
        return app;
      };
      stops.push(onChange(broadcastChange), onChange(restartOnRoleChange));
      // Nobody may be signed in at its computer.
      if (isService()) keepAwake(true);
      // The first window doesn't wait for it.
      void startPracticeServer();
    },
    async stop() {
      for (const stop of stops.splice(0)) stop();
      await starting;
      await Promise.all([...served.values()].map(stopServing));
    },
  };
}

/** These kinds of change are never sent to other workstations. */
const localKinds: ChangeKind[] = ['installation', 'session', 'server', 'mcp', 'confirm-patient'];

/** Sends a doctor's changes to that doctor's hub, and the installation's to all hubs. */
function broadcastChange({ kind, doctor, scope }: Change): void {
  if (localKinds.includes(kind)) return;
  const frame = JSON.stringify({ event: kind, payload: scope });
  for (const { codePrestataire, hub } of served.values()) {
    if (!doctor || doctor === codePrestataire) hub.broadcastHubFrame(frame);
  }
}

/** The server role and the list of doctors can change at run time. */
function restartOnRoleChange({ kind }: Change): void {
  if (kind === 'installation' || kind === 'doctors') void startPracticeServer();
}

let starting = Promise.resolve();
let next: Promise<void> | null = null;

/** Starts and stops the doctors' servers to match the installation. Those already running aren't touched. */
export function startPracticeServer(): Promise<void> {
  // Changes come in bursts, and one later pass covers them all.
  next ??= starting.then(() => {
    next = null;
    starting = start().catch((error) => console.error('Failed startServer', error));
    return starting;
  });
  return next;
}

async function start(): Promise<void> {
  const doctors = getIsServer() && !getIsClient() ? heldDoctors() : [];
  const ports = doctors.length ? await readPorts() : [];
  if (!ports) return setFailures([{ reason: 'portsFile', doctorName: '', path: getMultiPortsConfigPath() }]);

  const known = ports.length;
  const withoutPort = addPorts(ports, doctors);
  if (ports.length > known) setMultiPortsConfig(ports);
  const found = withoutPort.map((doctor) => failureOf(doctor, 'No free port for a new server'));

  const wanted = ports.filter(({ codePrestataire }) => doctors.includes(codePrestataire));
  const isWanted = (old: Served) =>
    wanted.some(({ port, serverToken }) => port === old.port && serverToken === old.serverToken);
  await Promise.all([...served.values()].filter((old) => !isWanted(old)).map(stopServing));
  const missing = wanted.filter(({ codePrestataire }) => !served.has(codePrestataire));
  const serving = missing.map((port) => serve(port, ports, ports.indexOf(port) >= known));
  found.push(...(await Promise.all(serving)).flat());
  if (missing.length || found.length || failures.length) setFailures(found);
}

/** Retries, because a backup or a virus scanner may have the file locked. */
async function readPorts(): Promise<PracticeServerPort[] | null> {
  for (let tries = 1; ; tries++) {
    try {
      return getMultiPorts();
    } catch (error) {
      if (tries === 5) {
        console.error('[server] the file of the ports cannot be read:', error);
        return null;
      }
      await wait(300);
    }
  }
}

/** Starts one doctor's server and returns its failures. The other doctors don't wait for it. */
async function serve(
  entry: PracticeServerPort,
  all: PracticeServerPort[],
  isNew: boolean,
): Promise<ServerStartFailure[]> {
  const { codePrestataire: doctor, port: known } = entry;
  const listenerFor = await loadApp();
  const server = createServer(listenerFor(entry));
  const hub = attachEventHub(server, entry.serverToken);
  // Longer than the clients' idle time-out, so that no request races a closing connection.
  server.keepAliveTimeout = 75_000;
  if (!(await findPort(server, entry, all, isNew)))
    return [failureOf(doctor, 'No bindable port found', known)];
  // Finding a port can take seconds, and the doctor may have been removed meanwhile.
  if (!heldDoctors().includes(doctor)) {
    server.close();
    return [];
  }
  if (entry.port !== known) {
    console.log(`Server port reallocated for ${doctor}: ${known} -> ${entry.port}`);
    setMultiPortsConfig(all);
  }
  console.log(`Port: ${entry.port}, CodePrestataire: ${doctor}`);
  server.on('error', (error) => setFailures([...failures, failureOf(doctor, error.message, entry.port)]));
  served.set(doctor, { ...entry, server, hub });
  servedPorts.set(doctor, entry);
  console.log('Server started on', entry.port);
  try {
    databaseOf(doctor);
    return [];
  } catch (error) {
    // Keep serving: the drive may be reconnected.
    console.error('Starting server error: cannot open the database of', doctor, error);
    const failure = failureOf(doctor, (error as Error).message, entry.port);
    return [error instanceof Refusal ? { ...failure, detail: error.detail } : failure];
  }
}

/** Makes the server listen at the doctor's port, or at another one that is free. */
async function findPort(
  server: Server,
  entry: PracticeServerPort,
  all: PracticeServerPort[],
  isNew: boolean,
): Promise<boolean> {
  for (let tries = 1; tries <= 10; tries++) {
    const errorCode = await listen(server, entry);
    if (!errorCode) return true;
    if (errorCode !== 'EADDRINUSE' || isNew) break;
    // Retry the same port: workstations know it, and a process that is exiting for an update may still hold it.
    await wait(500);
  }
  for (const port of otherPorts(entry.port)) {
    if (all.some((other) => other.port === port) || (await listen(server, { ...entry, port }))) continue;
    entry.port = port;
    return true;
  }
  return false;
}

/** Returns the error code, or null once it listens. The demo is served on the loopback interface only. */
async function listen(
  server: Server,
  { port, codePrestataire }: Pick<PracticeServerPort, 'port' | 'codePrestataire'>,
): Promise<string | null> {
  const host = isDemoDoctor(codePrestataire) ? '127.0.0.1' : undefined;
  try {
    await once(server.listen(port, host), 'listening');
    return null;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? 'unknown';
  }
}

async function stopServing({ codePrestataire, server, hub }: Served): Promise<void> {
  served.delete(codePrestataire);
  servedPorts.delete(codePrestataire);
  hub.close();
  const closed = once(server, 'close');
  server.close();
  // Give the requests in flight a moment to finish.
  await Promise.race([closed, wait(2000, null, { ref: false })]);
  server.closeAllConnections();
}

const failureOf = (doctor: DoctorCode, reason: string, port?: number): ServerStartFailure => ({
  reason,
  doctorName: getDoctorName(doctor) ?? doctor,
  port,
});

function setFailures(found: ServerStartFailure[]): void {
  failures = found;
  announce('server', null);
}
