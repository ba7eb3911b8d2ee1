import { z } from 'zod';
import { defaultCnsAddresses } from '#shared/documents/pages/context.ts';
import { defineSetting } from '../core/installation.ts';

/** This software's identifier at the CNS, and the default id of a fee note. */
export const [getCnsIdentifiers] = defineSetting(
  'cnsIdentifiers',
  z.object({ cnsSoftwareIdentifier: z.string(), defaultFeeNoteUniqueId: z.string() }),
  { cnsSoftwareIdentifier: '', defaultFeeNoteUniqueId: '' },
);

/** The web addresses that the notes of the CNS certificates name. */
export const [getCnsAddresses] = defineSetting(
  'cnsAddresses',
  z.object({ web: z.string(), dataProtection: z.string(), citizenPortal: z.string() }),
  defaultCnsAddresses,
);
