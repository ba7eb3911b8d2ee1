/** The feature's public API for other back-end features. */
export { getMachineInformation } from './machine.ts';
export { canRestart, restartApplication } from './operations.ts';
export { keepWindowsOpen, saveAllWindows } from './save-before-close.ts';
export { getOpenAtLogin } from './settings.ts';
