import { z } from 'zod';
import { defaultCnsAddresses } from '#shared/documents/pages/context.ts';
import { defineSetting } from '../core/data/installation.ts';

/** This software's identifier at the CNS, and the default id of a fee note. */
export const [getCnsIdentifiers] = defineSetting(
  'cnsIdentifiers',
  z.object({ cnsSoftwareIdentifier: z.string(), defaultFeeNoteUniqueId: z.string() }),
  { cnsSoftwareIdentifier: '', defaultFeeNoteUniqueId: '' },
);

/** The links to the forms for HealthNet, and whom to write to. What isn't entered has no link of its own. */
const healthNetAddresses = z
  .object({
    servicesForm: z.string(),
    vpn: z.string(),
    accessForm: z.string(),
    accessContact: z.string(),
    billingContact: z.string(),
  })
  .partial();

/** The web addresses that the notes of the CNS certificates name. */
export const [getCnsAddresses] = defineSetting<
  typeof defaultCnsAddresses & { healthNet?: z.output<typeof healthNetAddresses> }
>(
  'cnsAddresses',
  z.object({
    web: z.string(),
    dataProtection: z.string(),
    citizenPortal: z.string(),
    healthNet: healthNetAddresses.optional(),
  }),
  defaultCnsAddresses,
);
