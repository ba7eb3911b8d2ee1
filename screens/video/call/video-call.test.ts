/*
 * Runs a real VideoCall against a stubbed browser and back end. getUserMedia hangs on a promise
 * that the test resolves itself, so the mute falls between the request and the stream.
 */
import { expect, test, vi } from 'vitest';
import type { VideoCallStart } from '#shared/video/call.ts';
import { VideoCall } from './video-call.ts';

vi.mock('../../data/bridge.ts', () => ({ onBackEndEvent: () => () => {} }));
vi.mock('../../data/operations.ts', () => ({ makeRequest: async () => {} }));

test('whoever mutes himself before the microphone is open stays mute', async () => {
  const opened = Promise.withResolvers<MediaStream>();
  // Without a startingCamera on the window, openCamera turns to getUserMedia.
  vi.stubGlobal('window', {});
  vi.stubGlobal('navigator', {
    mediaDevices: {
      getUserMedia: () => opened.promise,
      enumerateDevices: async () => [],
      addEventListener: () => {},
    },
  });
  const call = new VideoCall({ selfId: 'doctor', iceServers: [] } as unknown as VideoCallStart);
  const opening = call.open();
  call.toggleMicrophone();
  // Both start enabled, so the result shows that the voice was switched off and the picture left
  // alone.
  const [voice, picture] = [{ enabled: true }, { enabled: true }];
  opened.resolve({
    getAudioTracks: () => [voice],
    getVideoTracks: () => [picture],
  } as unknown as MediaStream);
  await opening;
  expect([voice, picture]).toEqual([{ enabled: false }, { enabled: true }]);
});
