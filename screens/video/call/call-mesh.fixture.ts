/*
 * Puts several CallMesh instances into one page and plays the signalling server between them, with
 * real peer connections. A test drives it through window.call: enter adds a participant,
 * sendRoster repeats the roster, and states and caps report what has come of it. Signals travel as
 * JSON through deliver, with a short delay.
 */
import type { SignalMessage } from '#shared/video/call.ts';
import { CallMesh, type CallPeer, type CallPeerInfo } from './call-mesh.ts';

/** Participants of one call in one page. A message is lost while `isCut` is set. */
const call = {
  isCut: false,
  meshes: new Map<string, CallMesh>(),
  peers: new Map<string, CallPeer[]>(),
  connections: new Map<string, RTCPeerConnection[]>(),
  ended: [] as string[],

  /** Somebody enters, or comes back with a new page. */
  async enter(id: string): Promise<void> {
    // Made once for each entry and given to all connections of that mesh.
    const stream = picture();
    const connections: RTCPeerConnection[] = [];
    call.connections.set(id, connections);
    const Real = window.RTCPeerConnection;
    const mesh = new CallMesh({
      selfId: id,
      iceServers: [],
      send: (message) => deliver(id, message),
      getLocalStream() {
        // The peer that asks for the stream has just made its connection.
        connections.push(lastConnection!);
        return stream;
      },
      onPeersChanged: (peers) => call.peers.set(id, peers),
      onSessionEnded: () => call.ended.push(id),
    });
    // The subclass notes the newest connection, which getLocalStream then files under its owner.
    // It has to be in place before the first signal, because the mesh connects only on signals. On
    // a second entry Real is already such a subclass; the chain still ends at the browser's own
    // class.
    window.RTCPeerConnection = class extends Real {
      constructor(options?: RTCConfiguration) {
        super(options);
        lastConnection = this;
      }
    };
    // Must come before sendRoster, which looks the mesh up here.
    call.meshes.set(id, mesh);
    call.sendRoster(id);
    for (const [other, theirs] of call.meshes)
      if (other !== id) theirs.handleSignal({ t: 'peer', ...infoOf(id), online: true });
  },
  sendRoster(id: string, present = [...call.meshes.keys()]): void {
    const peers = present.filter((other) => other !== id).map(infoOf);
    call.meshes.get(id)?.handleSignal({ t: 'peers', peers });
  },
  states: (id: string) =>
    (call.peers.get(id) ?? []).map(({ info, stream, connectionState }) =>
      [info.id, connectionState, stream ? 'seen' : 'unseen'].join(' '),
    ),
  /** The caps of this participant's open connections, in kilobits. */
  caps: (id: string) =>
    (call.connections.get(id) ?? [])
      .filter(({ connectionState }) => connectionState !== 'closed')
      .map((connection) => {
        // A sender without a cap counts as 0, and 1200000 bits as 1200.
        const video = connection.getSenders().find(({ track }) => track?.kind === 'video');
        return (video?.getParameters().encodings[0]?.maxBitrate ?? 0) / 1000;
      }),
};
let lastConnection: RTCPeerConnection | undefined;

const infoOf = (id: string): CallPeerInfo => ({
  id,
  role: id === 'doctor' || id === 'patient' ? id : 'guest',
  name: id,
});

/**
 * The cut is checked on sending, the recipient looked up on arrival. A message can thus reach the
 * mesh that has replaced the one it was meant for.
 */
function deliver(from: string, { to, ...message }: SignalMessage): void {
  if (call.isCut) return;
  const text = JSON.stringify({ ...message, from });
  setTimeout(() => call.meshes.get(String(to))?.handleSignal(JSON.parse(text)), 10);
}

function picture(): MediaStream {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d')!;
  // A canvas stream yields new frames only when something is drawn.
  setInterval(() => pen.fillRect(Math.random() * 100, 0, 9, 9), 50);
  return canvas.captureStream(10);
}

declare global {
  interface Window {
    call: typeof call;
  }
}
window.call = call;
