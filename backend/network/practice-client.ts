import { WebSocket } from 'ws';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDoctorClientToken, getIsClient, knownDoctors } from '../core/data/installation.ts';
import { announce, onChange } from '../core/events.ts';
import type { Lifecycle } from '../core/feature.ts';
import { desktop } from '../core/processes/desktop.ts';
import { Refusal } from '../core/refusal.ts';
import { finishSaves } from './client.ts';
import { addressOfDoctor, findServerAgain } from './discovery.ts';
import { announceHubFrame } from './hub-frames.ts';
import { endProof, provenServer } from './proven-server.ts';
import { openReconnectingSocket, type ReconnectingSocket } from './reconnecting-socket.ts';

interface Connection {
  address: string;
  token: string | null;
  socket: ReconnectingSocket;
}
/** One for each doctor that this workstation can reach. */
const connections = new Map<DoctorCode, Connection>();

/**
 * Those whose server hasn't answered several attempts in a row: asking it again would only take time. A connection that
 * was replaced may still fail later, which says nothing about the doctor's present server.
 */
const away = new WeakSet<ReconnectingSocket>();
const AWAY_AFTER = 3;

export function isServerAway(doctor: DoctorCode): boolean {
  const connection = connections.get(doctor);
  return !!connection && away.has(connection.socket);
}

/** On a client workstation, relays the practice servers' changes to the windows. */
export function practiceClient(): Lifecycle {
  let unsubscribe = () => {};
  return {
    start() {
      connectPracticeServerSocket();
      unsubscribe = onChange(({ kind }) => kind === 'installation' && connectPracticeServerSocket());
    },
    async stop() {
      await finishSaves();
      unsubscribe();
      for (const { socket } of connections.values()) socket.close();
      connections.clear();
    },
  };
}

function connectPracticeServerSocket(): void {
  const doctors = getIsClient() ? knownDoctors().filter(getDoctorClientToken) : [];
  for (const [doctor, { address, token, socket }] of connections) {
    const isSame = address === addressOfDoctor(doctor) && token === getDoctorClientToken(doctor);
    if (doctors.includes(doctor) && isSame) continue;
    connections.delete(doctor);
    socket.close();
  }
  for (const doctor of doctors) {
    if (connections.has(doctor)) continue;
    const [address, token] = [addressOfDoctor(doctor), getDoctorClientToken(doctor)];
    connections.set(doctor, { address, token, socket: connectToHub(doctor) });
  }
}

/** A shorter gap is over before anybody notices. */
const GAP_MS = 5_000;

function connectToHub(doctor: DoctorCode): ReconnectingSocket {
  let gap: NodeJS.Timeout | undefined;
  const socket = openReconnectingSocket({
    async dial(failures) {
      // After about ten seconds, then every other minute, check whether the server's address has changed.
      if (failures % 20 === 6) await findServerAgain(doctor, true);
      const { host, port, token } = await provenServer(doctor).catch((error) => {
        // One that refuses is there, and says itself why.
        const isUnreachable = error instanceof Refusal && error.code === 'server_unreachable';
        if (!isUnreachable) away.delete(socket);
        else if (failures >= AWAY_AFTER) away.add(socket);
        throw error;
      });
      // It answers, also where something on the way lets no sockets through.
      away.delete(socket);
      const options = { headers: { authorization: token }, handshakeTimeout: 5000, perMessageDeflate: false };
      return new WebSocket(`ws://${host}:${port}/ws`, options);
    },
    opened() {
      console.log('WebSocket client connected', doctor);
      clearTimeout(gap);
      // Changes may have been missed, so the windows refetch.
      desktop().send('all', 'reconnected', doctor);
      // He may have been archived meanwhile, or be back.
      announce('doctors', doctor);
    },
    received: (text) => announceHubFrame(text, doctor),
    lost() {
      console.log('WebSocket client disconnected', doctor);
      clearTimeout(gap);
      // The doctor may have another server by now.
      if (!isCurrent()) return;
      endProof(doctor);
      gap = setTimeout(() => {
        if (isCurrent()) desktop().send('all', 'serverLost', doctor);
      }, GAP_MS).unref();
    },
  });
  const isCurrent = () => connections.get(doctor)?.socket === socket;
  return socket;
}
