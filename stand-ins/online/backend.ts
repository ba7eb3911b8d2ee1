import { type Handler, json, type StandInRequest, type StandInResponse } from '../harness.ts';
import { agreementRoutes } from './agreements.ts';
import { type OcrService, ocrRoutes } from './ocr.ts';

/** A doctor of the maker's register. */
export interface RegisteredDoctor {
  id: number;
  name: string;
  activationCode: string;
  /** Known once the doctor has activated the online agenda. */
  secretPublicKey?: string;
  /** The types of the agreements that the doctor has signed. */
  signed?: string[];
}

export interface Backend {
  doctors: RegisteredDoctor[];
  ocr?: Partial<OcrService>;
  /** Takes the place of a mail server. */
  sendMail(mail: { to: string; subject: string; code?: string }): void;
}

/** Routes by "METHOD /path". `doctor` is the one whose key the request carries. */
export type Routes = Record<
  string,
  (
    request: StandInRequest,
    doctor: RegisteredDoctor | undefined,
  ) => StandInResponse | Promise<StandInResponse>
>;

/** The maker's online backend. */
export function onlineBackend(options: Partial<Backend> = {}): Handler {
  const backend: Backend = { doctors: [], sendMail() {}, ...options };
  const routes: Routes = { ...agreementRoutes(backend), ...ocrRoutes(backend) };
  return (request) => {
    const key = request.headers['x-doctor-secret-pubkey'];
    const doctor = key ? backend.doctors.find(({ secretPublicKey }) => secretPublicKey === key) : undefined;
    if (key && !doctor) return { ...json({ error: 'Unknown doctor key' }), status: 401 };
    return routes[`${request.method} ${request.url.pathname}`]?.(request, doctor);
  };
}
