import type { DoctorCode } from '../data/doctor-code.ts';

type Reporter = (error: unknown, type: string, doctor: DoctorCode | null) => Promise<unknown>;
let reporter: Reporter | undefined;

/**
 * Sends an error report if the doctor allows it. It holds the message and the stack, never typed text, headers,
 * tokens or records.
 */
export function reportError(error: unknown, type: string, doctor: DoctorCode | null = null): void {
  void reporter?.(error, type, doctor).catch((cause) =>
    console.error('Failed to send error to server:', (cause as Error).message),
  );
}

/** A request that the practice server didn't answer. `url` is its route's pattern, so it names nobody. */
export class FailedRequest extends Error {
  constructor(
    message: string,
    readonly request: { errorCode: string; url: string },
  ) {
    super(message);
  }
}

/** The reports feature does the sending: this layer can't reach the network. */
export function setErrorReporter(send: Reporter): void {
  reporter = send;
}

/** Masks matricules, secrets and e-mail addresses. */
export function withoutPersonalData(text: string): string {
  return text
    .replace(/\b\d{13}\b/g, '[matricule]')
    .replace(/(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]+\b/g, '[e-mail]')
    .replace(
      /(authorization|x-user-password|token|password)(["']?\s*[:=]\s*["']?)(?:(?:Bearer|Basic) )?[^\s"',}]+/gi,
      '$1$2[secret]',
    );
}
