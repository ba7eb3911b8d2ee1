import { z } from 'zod';
import { defineSetting } from '../../core/installation.ts';

/** This software's identifier at the CNS, and the default id of a fee note. */
export const [getCnsIdentifiers] = defineSetting(
  'cnsIdentifiers',
  z.object({ cnsSoftwareIdentifier: z.string(), defaultFeeNoteUniqueId: z.string() }),
  { cnsSoftwareIdentifier: '', defaultFeeNoteUniqueId: '' },
);
