/**
 * Opens the camera and the microphone as one stream and lists the devices to choose from. The
 * value of a listed device is the id that openCamera takes to open exactly that one.
 */
export interface Devices {
  cameras: Device[];
  microphones: Device[];
}

export interface Device {
  value: string;
  label: string;
}

declare global {
  interface Window {
    /** From `start-camera.js`. */
    startingCamera?: Promise<MediaStream>;
  }
}

/** Without ids, the system chooses. */
export function openCamera(cameraId = '', microphoneId = ''): Promise<MediaStream> {
  const starting = window.startingCamera;
  // Taken only once: a retry or a change of device must ask the browser anew. The ids play no part
  // when this promise is used.
  window.startingCamera = undefined;
  if (starting) return starting;
  const exactly = (id: string) => (id ? { deviceId: { exact: id } } : {});
  return navigator.mediaDevices.getUserMedia({
    video: { width: { ideal: 1280 }, height: { ideal: 720 }, ...exactly(cameraId) },
    audio: { echoCancellation: true, noiseSuppression: true, ...exactly(microphoneId) },
  });
}

export async function listDevices(): Promise<Devices> {
  const all = await navigator.mediaDevices.enumerateDevices();
  const ofKind = (kind: MediaDeviceKind, name: string) =>
    all
      .filter((device) => device.kind === kind)
      .map(({ deviceId, label }, index) => ({ value: deviceId, label: label || `${name} ${index + 1}` }));
  // Numbers count within a kind, so a second camera without a label is "Camera 2" even if
  // microphones stand between.
  return { cameras: ofKind('videoinput', 'Camera'), microphones: ofKind('audioinput', 'Micro') };
}
