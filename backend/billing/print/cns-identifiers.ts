import { z } from 'zod';
import { defineSetting } from '../../core/installation.ts';

/** By what the CNS knows this software, and the number of a fee note that has none of its own. */
export const [getCnsIdentifiers] = defineSetting(
  'cnsIdentifiers',
  z.object({ cnsSoftwareIdentifier: z.string(), defaultFeeNoteUniqueId: z.string() }),
  { cnsSoftwareIdentifier: '', defaultFeeNoteUniqueId: '' },
);
