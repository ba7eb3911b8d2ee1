import { WebSocket } from 'ws';
import { desktop } from '../core/desktop.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { announce, type ChangeKind, onChange } from '../core/events.ts';
import type { Lifecycle } from '../core/feature.ts';
import { getDoctorClientToken, getIsClient, knownDoctors } from '../core/installation.ts';
import { findServerAgain } from './discovery.ts';
import { endProof, provenServer } from './proven-server.ts';
import { openReconnectingSocket, type ReconnectingSocket } from './reconnecting-socket.ts';

/** One connection for each doctor whom this workstation may reach. */
const sockets = new Map<DoctorCode, ReconnectingSocket>();

/** On a client workstation: what changes on the practice servers shows in its windows at once. */
export function practiceClient(): Lifecycle {
  let unsubscribe = () => {};
  return {
    start() {
      connectPracticeServerSocket();
      unsubscribe = onChange(({ kind }) => kind === 'installation' && connectPracticeServerSocket());
    },
    stop() {
      unsubscribe();
      for (const socket of sockets.values()) socket.close();
      sockets.clear();
    },
  };
}

function connectPracticeServerSocket(): void {
  const doctors = getIsClient() ? knownDoctors().filter(getDoctorClientToken) : [];
  for (const [doctor, socket] of sockets) {
    if (doctors.includes(doctor)) continue;
    socket.close();
    sockets.delete(doctor);
  }
  for (const doctor of doctors) {
    if (!sockets.has(doctor)) sockets.set(doctor, followDoctor(doctor));
  }
}

function followDoctor(doctor: DoctorCode): ReconnectingSocket {
  return openReconnectingSocket({
    async dial(failures) {
      // After some ten seconds, and then every other minute: it may have got another address.
      if (failures % 20 === 6) await findServerAgain(doctor, true);
      const { host, port, token } = await provenServer(doctor);
      const options = { headers: { authorization: token }, handshakeTimeout: 5000, perMessageDeflate: false };
      return new WebSocket(`ws://${host}:${port}/ws`, options);
    },
    opened() {
      console.log('WebSocket client connected', doctor);
      // Whatever changed meanwhile was told to nobody here.
      desktop().send('all', 'reconnected', doctor);
    },
    received(text) {
      try {
        const { event, payload } = JSON.parse(text) as { event: ChangeKind; payload: never };
        announce(event, doctor, payload);
      } catch (error) {
        console.error('Error parsing WS message', error);
      }
    },
    lost() {
      console.log('WebSocket client disconnected', doctor);
      endProof(doctor);
    },
  });
}
