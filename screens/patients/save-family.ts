/*
 * Compares a card's family before and after editing and sends only the parts that differ. The
 * returned function needs the id of a card already written and works through its steps in order.
 * Its promise gives the caller no sign of a failed step, as only the user is warned.
 */
import { useTranslation } from 'react-i18next';
import type { RelationType } from '#shared/patients/relations.ts';
import { notifyWarning } from '../data/notifications.ts';
import { useRequest } from '../data/operations.ts';
import { type Address, addressOf } from './card-values.ts';
import { askFamily } from './family-question.tsx';
import type { Payer } from './payers-field.tsx';
import type { Relative } from './relatives-field.tsx';

interface Family {
  relatives: readonly Relative[];
  payers: readonly Payer[];
}

/**
 * Saves what belongs to a card once it is written: relatives, payers, and the address of those who moved as well. Each
 * step tells its own failure and leaves the card as it is.
 */
export function useSaveFamily() {
  const { t } = useTranslation();
  const request = useRequest();

  const saveRelatives = async (id: number, before: readonly Relative[], after: readonly Relative[]) => {
    const relations = after.map(relationOf);
    // If the preview fails there is nothing to propose, and the relations are saved all the same,
    // without a question.
    const proposals = await request('preview-patient-relations', { id, relations }).catch(() => []);
    const title = t('patientRelations.proposalsTitle', 'Compléter la famille ?');
    const accepted = proposals.length > 0 ? await askFamily(proposals, title) : [];
    await request('set-patient-relations', { id, relations, accepted, base: before.map(relationOf) });
  };
  return async (
    id: number,
    { before, after, movers }: { before: Family; after: Family & Address; movers: readonly number[] },
  ): Promise<void> => {
    // Each save is wrapped in a function, so nothing is sent before the loop reaches it.
    const steps: [boolean, () => Promise<unknown>, string][] = [
      [
        !isSame(before.relatives.map(relationOf), after.relatives.map(relationOf)),
        () => saveRelatives(id, before.relatives, after.relatives),
        t('patientRelations.saveRelationsError', 'La famille n’a pas pu être enregistrée.'),
      ],
      [
        !isSame(before.payers, after.payers),
        () =>
          request('set-patient-payer-organizations', {
            id,
            organizationIds: after.payers.map((payer) => payer.id),
          }),
        t('payerOrganizations.saveError', 'Les organismes payeurs n’ont pas pu être enregistrés.'),
      ],
      [
        movers.length > 0,
        () =>
          Promise.all(movers.map((mover) => request('update-patient', { id: mover, ...addressOf(after) }))),
        t(
          'addOrUpdatePatient.familyAddressUpdateError',
          'L’adresse n’a pas pu être changée chez tous les proches.',
        ),
      ],
    ];
    // Awaiting here keeps the family question ahead of the later requests, and the catch lets
    // those run after a failure. Several movers who fail give one warning, and the requests for
    // the others still go on.
    for (const [isWanted, save, failure] of steps) {
      if (isWanted) await save().catch(() => notifyWarning(failure));
    }
  };
}

/**
 * Keeps just the fields that are sent, so a change in a relative's other fields doesn't count as
 * one.
 */
const relationOf = ({ relatedPatientId, relatedContactId, relationType }: Relative) => ({
  relatedPatientId,
  relatedContactId,
  relationType: relationType as RelationType,
});

/**
 * Order counts: the same payers in another sequence are a change and are sent again.
 */
const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
