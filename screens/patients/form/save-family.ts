import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import type { RelationType } from '#shared/patients/relations.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { isUnreadable, useBringPatient } from '../practice/same-person.tsx';
import { type Address, addressOf, type CardValues, cardOfValues } from './card-values.ts';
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
  const bring = useBringPatient();

  /** Creates a new relative's card. If he has one already, that card is the relative. */
  const cardIdOf = async (values: CardValues, confirmSameNumberOwner = false): Promise<number> => {
    const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
    const card = cardOfValues(values, null, other);
    const answer = await request('create-patient', { ...card, confirmSameNumberOwner });
    if (typeof answer === 'number') return answer;
    const holder = answer.conflicts.find(({ deleted, isSame }) => isSame && !deleted);
    if (!holder) throw new Error('the number belongs to somebody else');
    const { doctorCode: fromDoctor, patientId } = holder;
    const found = fromDoctor
      ? await bring({ fromDoctor, patientId }).catch((error) => {
          if (isUnreadable(error)) return null;
          throw error;
        })
      : { patientId };
    // Whoever may not read the colleague's card creates it from what was typed.
    if (!found) {
      const created = await request('create-patient', { ...card, confirmSameNumberOwner: true });
      if (typeof created === 'number') return created;
      throw new Error('the number belongs to somebody else');
    }
    notifyWarning(
      t('patientRelations.linkedExisting', 'Ce proche avait déjà une fiche, qui a été liée : {{name}}.', {
        name: fullName(holder),
      }),
    );
    return found.patientId;
  };
  const withId = async (relative: Relative): Promise<Relative> => {
    const { unsaved } = relative;
    if (!unsaved) return relative;
    if ('card' in unsaved)
      return { ...relative, relatedPatientId: await cardIdOf(unsaved.card, unsaved.isHolder) };
    const contact = await request('create-patient-contact', unsaved.contact);
    if (!contact) throw new Error('the contact was refused');
    return { ...relative, relatedContactId: contact.id };
  };
  const savePayers = async (id: number, payers: readonly Payer[]) => {
    const organizationIds: number[] = [];
    for (const payer of payers) {
      const own = payer.isForeign
        ? await request('add-payer-organization', { ...payer, uuid: payer.uuid ?? undefined })
        : payer;
      if (payer.isEdited) await request('update-payer-organization', { ...payer, id: own.id });
      organizationIds.push(own.id);
    }
    await request('set-patient-payer-organizations', { id, organizationIds });
  };
  const saveRelatives = async (id: number, before: readonly Relative[], after: readonly Relative[]) => {
    const relations: ReturnType<typeof relationOf>[] = [];
    for (const relative of after) {
      try {
        relations.push(relationOf(await withId(relative)));
      } catch {
        notifyWarning(
          t('patientRelations.notCreated', '{{name}} n’a pas pu être ajouté aux proches.', {
            name: relative.name,
          }),
        );
      }
    }
    const proposals = await request('preview-patient-relations', { id, relations }).catch(() => []);
    const title = t('patientRelations.proposalsTitle', 'Compléter la famille ?');
    const accepted = proposals.length > 0 ? await askFamily(proposals, title) : [];
    await request('set-patient-relations', { id, relations, accepted, base: before.map(relationOf) });
  };
  return async (
    id: number,
    { before, after, movers }: { before: Family; after: Family & Address; movers: readonly number[] },
  ): Promise<void> => {
    const steps: [boolean, () => Promise<unknown>, string][] = [
      [
        !isSame(before.relatives.map(relationOf), after.relatives.map(relationOf)),
        () => saveRelatives(id, before.relatives, after.relatives),
        t('patientRelations.saveRelationsError', 'La famille n’a pas pu être enregistrée.'),
      ],
      [
        !isSame(before.payers, after.payers),
        () => savePayers(id, after.payers),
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
    for (const [isWanted, save, failure] of steps) {
      if (isWanted) await save().catch(() => notifyWarning(failure));
    }
  };
}

const relationOf = ({ relatedPatientId, relatedContactId, relationType }: Relative) => ({
  relatedPatientId,
  relatedContactId,
  relationType: relationType as RelationType,
});

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
