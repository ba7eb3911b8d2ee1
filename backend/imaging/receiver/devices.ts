import { type DicomDevice, getDicomDevices, setDicomDevices } from './settings.ts';

/** More are nobody's devices, but a program that tries addresses. */
const MOST_UNDECIDED = 20;
const NOTED_EVERY_MS = 60 * 60_000;

const isSame = (one: DicomDevice, title: string, address: string) =>
  one.title === title && one.address === address;

/** Notes that a device calls. Returns whether its images are taken: only those that somebody has allowed. */
export function admitDevice(title: string, address: string): boolean {
  const devices = getDicomDevices();
  const known = devices.find((device) => isSame(device, title, address));
  const now = Date.now();
  if (known && now - known.lastCallAt < NOTED_EVERY_MS) return known.isAllowed === true;
  const undecided = devices.filter(({ isAllowed }) => isAllowed === null).length;
  if (!known && undecided >= MOST_UNDECIDED) return false;
  const noted = { title, address, isAllowed: known?.isAllowed ?? null, lastCallAt: now };
  setDicomDevices([...devices.filter((device) => device !== known), noted]);
  return noted.isAllowed === true;
}

/** Keeps what somebody decided about a device. Null forgets it, until it calls again. */
export function decideDevice(title: string, address: string, isAllowed: boolean | null): void {
  const others = getDicomDevices().filter((device) => !isSame(device, title, address));
  const decided = isAllowed === null ? [] : [{ title, address, isAllowed, lastCallAt: Date.now() }];
  setDicomDevices([...others, ...decided]);
}
