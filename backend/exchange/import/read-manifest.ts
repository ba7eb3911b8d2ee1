/*
 * Turns the JSON text of a package's manifest into a typed object checked against the schema, or
 * refuses it for one of two reasons.
 */
import { asObject, parseJson } from '#shared/json.ts';
import { refuse } from '../../core/refusal.ts';
import { type ExchangeManifest, FORMAT_VERSION, manifestSchema } from '../manifest.ts';

export function readManifest(json: string): ExchangeManifest {
  const value = parseJson(json);
  // One of another version may lack anything else.
  const { formatVersion } = asObject(value);
  // A missing version goes on to the schema, which refuses it.
  if (typeof formatVersion === 'number' && formatVersion !== FORMAT_VERSION) refuse('unsupportedVersion');
  const read = manifestSchema.safeParse(value);
  return read.success ? read.data : refuse('notAPackage');
}
