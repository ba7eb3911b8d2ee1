/*
 * Keeps a slot with a connection for each remote participant and reports the whole list whenever
 * it changes. Signals come in through handleSignal: rosters and arrivals add, refresh or remove
 * slots, while offers, answers and candidates go to the peer of their sender. Lost connections are
 * mended in two stages by timers on the slot, first an ICE restart, then a new peer in the same
 * slot. The number of slots also sets the video limits, which are applied anew when it changes or
 * a peer is replaced.
 */
import type { IceServer } from '#shared/agenda/video-session.ts';
import type { SignalMessage } from '#shared/video/call.ts';
import { PerfectNegotiationPeer } from './perfect-negotiation-peer.ts';

export interface CallPeerInfo {
  id: string;
  role: 'doctor' | 'patient' | 'guest';
  /** May be empty. */
  name: string;
}

/** A remote participant, as the screen shows him. */
export interface CallPeer {
  info: CallPeerInfo;
  stream: MediaStream | null;
  connectionState: RTCPeerConnectionState;
}

interface Slot extends CallPeer {
  peer: PerfectNegotiationPeer;
  /**
   * Set while a disconnected peer gets time to recover by itself.
   */
  restartTimer?: number;
  /**
   * The deadline of a restart, after which the peer is replaced.
   */
  recreateTimer?: number;
  /**
   * Runs for a connected participant whom the roster no longer names.
   */
  leaveTimer?: number;
}

interface Config {
  selfId: string;
  iceServers: readonly IceServer[];
  send(message: SignalMessage): void;
  getLocalStream(): MediaStream;
  onPeersChanged(peers: CallPeer[]): void;
  onSessionEnded(): void;
}

const RESTART_AFTER = 4_000;
const RECREATE_AFTER = 10_000;
/** Participants come back to a signalling server that was away within ten seconds of each other. */
const LEAVE_AFTER = 15_000;

/** What each video sender may use. The first row whose number of remote participants isn't exceeded counts. */
const videoLimits = [
  { maxRemotePeers: 1, maxBitrate: null, scaleDown: 1 },
  { maxRemotePeers: 3, maxBitrate: 1_200_000, scaleDown: 1 },
  { maxRemotePeers: 5, maxBitrate: 700_000, scaleDown: 1.5 },
  { maxRemotePeers: Number.POSITIVE_INFINITY, maxBitrate: 400_000, scaleDown: 2 },
];

/** One connection to each remote participant. Of two participants, the impolite one mends their connection. */
export class CallMesh {
  readonly #config: Config;
  readonly #slots = new Map<string, Slot>();
  #isClosed = false;

  constructor(config: Config) {
    this.#config = config;
  }

  /**
   * Copies without peer and timers, so that the screen can't reach into a slot.
   */
  get peers(): CallPeer[] {
    return [...this.#slots.values()].map(({ info, stream, connectionState }) => ({
      info,
      stream,
      connectionState,
    }));
  }

  /**
   * Rosters and arrivals are handled before the sender is checked, because they need none. A
   * message of unknown type is ignored.
   */
  handleSignal(message: SignalMessage): void {
    if (this.#isClosed) return;
    const { t, from } = message;
    if (t === 'peers') this.#syncRoster(message.peers as CallPeerInfo[]);
    else if (t === 'peer') this.#comesOrGoes(message as unknown as CallPeerInfo & { online: boolean });
    else if (typeof from !== 'string') return;
    else if (t === 'bye') this.#saysGoodbye(from);
    else if (t === 'offer' || t === 'answer' || t === 'ice') this.#negotiate(from, message);
  }

  async replaceTrack(track: MediaStreamTrack): Promise<void> {
    // A connection that has just closed is built anew, with the new track.
    await Promise.allSettled([...this.#slots.values()].map(({ peer }) => peer.replaceTrack(track)));
  }

  close(): void {
    // Set first, so that nothing more is reported while the slots go.
    this.#isClosed = true;
    for (const id of this.#slots.keys()) this.#removePeer(id);
  }

  #syncRoster(roster: readonly CallPeerInfo[]): void {
    const present = new Set(roster.map(({ id }) => id));
    for (const [id, slot] of this.#slots) {
      if (present.has(id)) continue;
      // After an outage of the server, the first to return finds an empty roster, while his call has gone on.
      if (slot.connectionState === 'connected') this.#removeLater(id, slot);
      else this.#removePeer(id);
    }
    for (const info of roster) this.#upsertPeer(info);
    this.#notify();
  }

  #comesOrGoes({ id, role, name, online }: CallPeerInfo & { online: boolean }): void {
    if (online) this.#upsertPeer({ id, role, name });
    else this.#removePeer(id);
    this.#notify();
  }

  #saysGoodbye(id: string): void {
    if (this.#slots.get(id)?.info.role === 'doctor') {
      // The slots stay as they are; ending the call is left to whoever gets this callback.
      this.#config.onSessionEnded();
      return;
    }
    this.#removePeer(id);
    this.#notify();
  }

  #negotiate(id: string, message: SignalMessage): void {
    // The offer can be quicker than the news of who sends it.
    if (message.t === 'offer' && !this.#slots.has(id)) {
      // The name stays empty until a roster or an arrival brings the full info.
      this.#addPeer(inferInfo(id));
      this.#notify();
    }
    // The timers and the next roster mend what fails here.
    const negotiated = this.#slots.get(id)?.peer.handleSignal(message);
    // An answer or a candidate from somebody without a slot is dropped, and there is nothing to
    // catch.
    negotiated?.catch(() => {});
  }

  #upsertPeer(info: CallPeerInfo): void {
    const slot = this.#slots.get(info.id);
    if (!slot) {
      this.#addPeer(info);
      return;
    }
    // The slot itself is kept, so the picture stays on screen while the connection is checked.
    slot.info = info;
    clearTimeout(slot.leaveTimer);
    slot.leaveTimer = undefined;
    // He may have come back with a new page, to which the old connection doesn't always lead.
    if (!this.#isPolite(info.id)) this.#restart(info.id, slot);
  }

  #addPeer(info: CallPeerInfo): void {
    const peer = this.#createPeer(info.id);
    this.#slots.set(info.id, { info, peer, stream: null, connectionState: 'new' });
    this.#applyVideoLimits();
  }

  #createPeer(id: string): PerfectNegotiationPeer {
    const { iceServers, send, getLocalStream } = this.#config;
    // Lets through only events of the peer that the slot holds now. A replaced peer may still
    // report 'closed', which would otherwise overwrite the state of its successor.
    const ofCurrent = (use: (slot: Slot) => void) => {
      const slot = this.#slots.get(id);
      if (slot?.peer === peer) use(slot);
    };
    const peer = new PerfectNegotiationPeer({
      iceServers,
      polite: this.#isPolite(id),
      send: (message) => send({ ...message, to: id }),
      onRemoteStream: (stream) =>
        ofCurrent((slot) => {
          slot.stream = stream;
          this.#notify();
        }),
      onConnectionState: (state) => ofCurrent((slot) => this.#handleConnectionState(id, slot, state)),
    });
    peer.attachStream(getLocalStream());
    return peer;
  }

  /**
   * Both ends compare the same two ids and reach opposite answers, provided that the ids differ.
   * Between 'doctor' and 'patient' the patient is polite. The order is that of strings: 'g5' is
   * polite towards 'g12'.
   */
  #isPolite = (id: string) => this.#config.selfId > id;

  #handleConnectionState(id: string, slot: Slot, state: RTCPeerConnectionState): void {
    slot.connectionState = state;
    if (!this.#isPolite(id)) {
      // After a failure the old deadline must go before the restart, which would otherwise keep it
      // and leave the new attempt less time.
      if (state === 'connected' || state === 'failed') clearTimers(slot);
      if (state === 'failed') this.#restart(id, slot);
      if (state === 'disconnected' && !slot.restartTimer && !slot.recreateTimer) {
        slot.restartTimer = window.setTimeout(() => {
          slot.restartTimer = undefined;
          // The state may have moved on during the wait.
          if (slot.connectionState === 'disconnected') this.#restart(id, slot);
        }, RESTART_AFTER);
      }
    }
    this.#notify();
  }

  /**
   * Repeated restarts don't push the deadline back, because a running timer is kept. A peer
   * disconnected at 0 s is restarted at 4 s and, if still not connected, replaced at 14 s.
   */
  #restart(id: string, slot: Slot): void {
    slot.peer.restartIce();
    slot.recreateTimer ??= window.setTimeout(() => {
      slot.recreateTimer = undefined;
      if (slot.connectionState === 'connected') return;
      slot.peer.close();
      // Changing the slot in place keeps its position in the list and any leave timer.
      Object.assign(slot, { peer: this.#createPeer(id), stream: null, connectionState: 'new' });
      this.#applyVideoLimits();
      this.#notify();
    }, RECREATE_AFTER);
  }

  #removeLater(id: string, slot: Slot): void {
    slot.leaveTimer ??= window.setTimeout(() => {
      this.#removePeer(id);
      this.#notify();
    }, LEAVE_AFTER);
  }

  /**
   * Does nothing for an unknown id. The timers are stopped first, or one could later build a
   * connection for somebody who has gone.
   */
  #removePeer(id: string): void {
    const slot = this.#slots.get(id);
    if (!slot) return;
    clearTimers(slot);
    clearTimeout(slot.leaveTimer);
    slot.peer.close();
    this.#slots.delete(id);
    this.#applyVideoLimits();
  }

  #applyVideoLimits(): void {
    // One remote participant means no cap, three mean 1200000 bits, four already 700000 at a scale
    // of 1.5. The last row has no upper bound, so a row is always found.
    const row = videoLimits.find(({ maxRemotePeers }) => this.#slots.size <= maxRemotePeers)!;
    for (const { peer } of this.#slots.values())
      peer.setVideoLimits(row.maxBitrate, row.scaleDown).catch(() => {});
  }

  #notify(): void {
    if (!this.#isClosed) this.#config.onPeersChanged(this.peers);
  }
}

/**
 * Emptying the fields matters as much as stopping the timers, since a filled field counts as a
 * running timer. The leave timer is left alone: it depends on the roster, not on the connection.
 */
function clearTimers(slot: Slot): void {
  clearTimeout(slot.restartTimer);
  clearTimeout(slot.recreateTimer);
  slot.restartTimer = undefined;
  slot.recreateTimer = undefined;
}

const inferInfo = (id: string): CallPeerInfo => ({
  id,
  role: id === 'doctor' || id === 'patient' ? id : 'guest',
  name: '',
});
