import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { parseJson } from '#shared/json.ts';
import { encodeJson, serveTasks } from '../core/processes/worker.ts';
import { open, openContent, seal, sealContent } from '../online/online.ts';
import { type ReceivedPayload, receivedPayload } from './payload.ts';

const CONTENT_KEY_BYTES = 32;

/** In a worker, because thousands of messages, or one long scan, would hold up the back end. */
export const tasks = serveTasks({
  /** Opens texts that were sealed for the doctor; null stands for one that can't be opened or read. */
  openAll(sealed: readonly (string | null)[], privateKey: string): (ReceivedPayload | null)[] {
    return sealed.map((each) => {
      try {
        const { plaintext } = open(each ?? '', privateKey);
        return receivedPayload.safeParse(parseJson(plaintext.toString())).data ?? null;
      } catch {
        return null;
      }
    });
  },
  seal: (text: string, publicKey: string): string => seal(Buffer.from(text), publicKey),
  /** Seals a file with a key of its own, which is sealed for the doctor and returned to be sealed for the patient. */
  sealFile(file: Uint8Array | { path: string }, doctorKey: string) {
    const contentKey = randomBytes(CONTENT_KEY_BYTES);
    const bytes = 'path' in file ? readFileSync(file.path) : file;
    const data = sealContent(bytes, contentKey);
    return { data, contentKey, keyWrappedForDoctor: seal(contentKey, doctorKey) };
  },
  /** Returns the request's JSON body, with the parts that only the patient can open. */
  fileBody(
    rest: object,
    file: {
      data: string;
      contentKey: Uint8Array;
      keyWrappedForDoctor: string;
      extension: string;
      size: number;
    },
    payload: string,
    patientKey: string,
  ): Uint8Array {
    return encodeJson({
      ...rest,
      content_for_patient: seal(Buffer.from(payload), patientKey),
      file: {
        extension: file.extension,
        size: file.size,
        key_wrapped_for_patient: seal(file.contentKey, patientKey),
        key_wrapped_for_doctor: file.keyWrappedForDoctor,
        data: file.data,
      },
    });
  },
  /** Returns null if the key isn't one of a file. */
  openFile(sealed: Uint8Array, wrappedKey: string, privateKey: string): Uint8Array | null {
    const { plaintext: contentKey } = open(wrappedKey, privateKey);
    if (contentKey.length !== CONTENT_KEY_BYTES) return null;
    // A copy of its own can be handed over without another one.
    return new Uint8Array(openContent(Buffer.from(sealed), contentKey));
  },
});
