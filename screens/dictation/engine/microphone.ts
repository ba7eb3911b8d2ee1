/** Why the microphone can't be used: it was refused, there is none, or it failed. */
export type MicProblem = 'denied' | 'missing' | 'failed';

export class MicError extends Error {
  constructor(readonly problem: MicProblem) {
    super(`microphone ${problem}`);
    this.name = 'MicError';
  }
}

export interface Microphone {
  sampleRate: number;
  close(): void;
}

export interface MicrophoneListener {
  /** The sound as signed 16-bit samples, and its level from 0 to 1. */
  onSound(pcm: ArrayBuffer, level: number): void;
  /** The microphone was unplugged. */
  onLost(): void;
}

/** What the speech service works with. Sound is still recorded at another rate where the system insists. */
const SAMPLE_RATE = 16_000;

const problems: Record<string, MicProblem> = {
  NotAllowedError: 'denied',
  SecurityError: 'denied',
  NotFoundError: 'missing',
  OverconstrainedError: 'missing',
};

/** Opens the microphone, for which the browser may ask the user. Rejects with a `MicError`. */
export async function openMicrophone({ onSound, onLost }: MicrophoneListener): Promise<Microphone> {
  let stream: MediaStream | undefined;
  let context: AudioContext | undefined;
  const close = () => {
    for (const track of stream?.getTracks() ?? []) track.stop();
    if (context?.state !== 'closed') context?.close().catch(console.error);
  };
  try {
    stream = await navigator.mediaDevices.getUserMedia({
      audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
    });
    context = newContext();
    await context.audioWorklet.addModule('/pcm-capture.js');
    const capture = new AudioWorkletNode(context, 'zuv-pcm-capture', {
      ...{ numberOfInputs: 1, numberOfOutputs: 0 },
      ...{ channelCount: 1, channelCountMode: 'explicit' },
    });
    capture.port.onmessage = ({ data }) => onSound(data.pcm, data.level);
    context.createMediaStreamSource(stream).connect(capture);
    if (context.state === 'suspended') await context.resume();
    stream.getAudioTracks()[0]?.addEventListener('ended', onLost);
    return {
      sampleRate: context.sampleRate,
      close() {
        capture.port.onmessage = null;
        close();
      },
    };
  } catch (error) {
    close();
    console.error('[dictation] microphone:', error);
    throw new MicError(problems[(error as Error).name] ?? 'failed');
  }
}

function newContext(): AudioContext {
  try {
    return new AudioContext({ sampleRate: SAMPLE_RATE });
  } catch {
    return new AudioContext();
  }
}
