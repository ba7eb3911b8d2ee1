/*
 * Registers the agreements with the shell: the page under `/misc`, the wording for refusals, the
 * overlay that asks for a pending agreement, and a demo step. It holds declarations only, and the
 * page and the overlay are imported when their `load` is called.
 */
import { IconWritingSign } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * Shared by two refusals below, since the user has to do the same after either: request a new code
 * and try again.
 */
const notSigned = text(
  'agreements.notSigned',
  'La signature n’a pas été enregistrée. Demandez un nouveau code et réessayez.',
);

/**
 * The keys under `refusals` are lookup strings, not wording for the user, so rephrasing one breaks
 * its link to the text beside it.
 */
export const agreements = defineFeature({
  pages: [
    {
      path: '/misc/user-agreement',
      title: text('agreements.title', 'Accord utilisateur'),
      icon: IconWritingSign,
      group: hubGroups.program,
      about: text('agreements.about', 'Le document signé et sa preuve'),
      under: '/misc',
      order: 980,
      // The dynamic import keeps the page out of the initial bundle. `load` must resolve to the
      // component itself, not to the module.
      load: async () => (await import('./user-agreement-page.tsx')).UserAgreementPage,
    },
  ],
  refusals: {
    'Acceptance evidence is invalid': notSigned,
    'Archiving refused': notSigned,
    'Current pending agreement not found': text(
      'agreements.unavailable',
      'Ce document n’est plus à signer, ou la fiche du médecin est incomplète.',
    ),
    'DPA proof unavailable': text(
      'agreements.noProof',
      'La preuve de cet accord est introuvable ou incomplète.',
    ),
    'Doctor secret public key not found': text(
      'agreements.notActivated',
      'L’agenda en ligne de ce médecin n’est pas activé.',
    ),
    'Invalid server receipt': text(
      'agreements.badReceipt',
      'La quittance du serveur ne correspond pas au document. Rien n’a été enregistré : demandez un nouveau code.',
    ),
    'Signing service unreachable': text(
      'agreements.unreachable',
      'Le service de signature est injoignable pour le moment.',
    ),
  },
  extensions: [
    accountOverlays.add({
      load: async () => (await import('./pending-agreement.tsx')).PendingAgreementDialog,
    }),
    demoSteps.add({ step: 'agreements', label: text('demo.agreements', 'Leurs accords') }),
  ],
});
