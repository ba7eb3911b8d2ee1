import { createReadStream, statSync } from 'node:fs';
import { Readable } from 'node:stream';
import multipart, { type MultipartFields } from '@fastify/multipart';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import type { Transfer } from '#desktop/file-answer.ts';
import type { Operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';

/** An exam in three dimensions has some dozens. */
const MOST_REPEATED = 500;

/** Other programs upload as multipart forms. Our own workstations send the bare bytes, which need no spooling. */
export const acceptMultipart = (app: FastifyInstance) => app.register(multipart);

/**
 * Reads a form's fields and its file. Fields may follow the file, so it is spooled to disk, and removed once the
 * request is answered.
 */
export async function readMultipart(
  request: FastifyRequest,
  { upload }: Operation,
): Promise<{ fields: Record<string, unknown>; transfer: Transfer }> {
  if (!upload) refuse('invalid_input', { field: 'upload', message: 'This route takes no file' });
  const most = upload.repeated ? MOST_REPEATED : (upload.files?.length ?? 1);
  const limits = { files: most, fields: 100, fileSize: upload.maxBytes };
  const { files, values } = await request.saveRequestFiles({ limits });
  const taken = upload.repeated
    ? files.filter(({ fieldname }) => fieldname === upload.repeated)
    : (upload.files?.flatMap((name) => files.find(({ fieldname }) => fieldname === name) ?? []) ?? files);
  const file = taken.at(-1);
  // Without a repeated or optional file, the operation says what is missing.
  if (!file && !upload.repeated && !upload.isOptional) return { fields: {}, transfer: {} };
  const texts = Object.entries(values as MultipartFields).flatMap(([name, part]) =>
    part && !Array.isArray(part) && part.type === 'field' ? [[name, part.value]] : [],
  );
  const sizeOf = ({ filepath }: (typeof taken)[number]) => statSync(filepath).size;
  const sizes = upload.repeated
    ? [
        ['fileNames', taken.map(({ filename }) => filename)],
        ['fileSizes', taken.map(sizeOf)],
      ]
    : taken.map((each) => [`${each.fieldname}Size`, sizeOf(each)]);
  async function* joined() {
    for (const { filepath } of taken) yield* createReadStream(filepath);
  }
  // If the call is refused, the files are removed unread.
  const bytes = Readable.from(joined()).on('error', () => {});
  return {
    fields: { fileName: file?.filename, ...Object.fromEntries([...texts, ...sizes]) },
    transfer: file || upload.repeated ? { upload: bytes } : {},
  };
}
