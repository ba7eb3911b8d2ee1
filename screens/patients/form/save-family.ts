/*
 * Saves payers, relatives and moved addresses after a card was written, in that order and one step
 * at a time. A table of steps pairs each save with the condition under which it runs and the
 * warning shown if it fails. Typed relatives and foreign payers first get an id of their own, as
 * the stored lists name people and organisations by id. The earlier values serve twice: to skip a
 * step where nothing changed, and as the base of the edit.
 */
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import type { RelationType } from '#shared/patients/relations.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { presentRecordOf, type RecordEdit, useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { isUnreadable, useBringPatient } from '../practice/same-person.tsx';
import { describePayerField } from './card-conflicts.ts';
import { type Address, addressOf, type CardValues, cardOfValues } from './card-values.ts';
import { askFamily } from './family-question.tsx';
import type { Payer } from './payers-field.tsx';
import type { Relative } from './relatives-field.tsx';
import { useRestoreCard } from './restore-card.ts';

interface Family {
  relatives: readonly Relative[];
  payers: readonly Payer[];
}

/**
 * Saves what belongs to a card once it is written: payers, relatives, and the address of those who moved as well. Each
 * step tells its own failure and leaves the card as it is. Only if the user goes back to the form from a question about a
 * payer, the call is rejected. Nothing that would be created twice has been written by then.
 */
export function useSaveFamily() {
  const { t } = useTranslation();
  const request = useRequest();
  const bring = useBringPatient();
  const restore = useRestoreCard();
  const setPayers = useRecordEdits('set-patient-payer-organizations');
  const updatePayer = useRecordEdits('update-payer-organization');

  /** Creates a new relative's card. If he has one already, that card is the relative. */
  const cardIdOf = async (values: CardValues, confirmSameNumberOwner = false): Promise<number> => {
    const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
    const card = cardOfValues(values, null, other);
    const answer = await request('create-patient', { ...card, confirmSameNumberOwner });
    // A plain number is the id of the new card. Otherwise the matricule is held already, and only
    // a holder marked isSame may be linked. Without one this throws, and saveRelatives warns with
    // the relative's name.
    if (typeof answer === 'number') return answer;
    const holder = answer.conflicts.find(({ isSame }) => isSame);
    if (!holder) throw new Error('the number belongs to somebody else');
    if (holder.deleted) await restore(holder.patientId);
    const { doctorCode: fromDoctor, patientId } = holder;
    // Without a doctorCode the holder's id can be used as it is. With one, the card is brought
    // over and the id that `bring` returns counts. An unreadable card becomes null and is handled
    // below, while other errors end the attempt.
    const found = fromDoctor
      ? await bring({ fromDoctor, patientId }).catch((error) => {
          if (isUnreadable(error)) return null;
          throw error;
        })
      : { patientId };
    // Whoever may not read the colleague's card creates it from what was typed.
    if (!found) {
      // Confirms the shared number straight away, because the holder was already found to be the
      // same person.
      const created = await request('create-patient', { ...card, confirmSameNumberOwner: true });
      if (typeof created === 'number') return created;
      throw new Error('the number belongs to somebody else');
    }
    // Reached only when an existing card is linked, whose name may differ from what was typed.
    notifyWarning(
      t('patientRelations.linkedExisting', 'Ce proche avait déjà une fiche, qui a été liée : {{name}}.', {
        name: fullName(holder),
      }),
    );
    return found.patientId;
  };
  // Stores a relative who was typed into the form and returns a copy with his id. The others pass
  // unchanged and cost no request.
  const withId = async (relative: Relative): Promise<Relative> => {
    const { unsaved } = relative;
    if (!unsaved) return relative;
    if ('card' in unsaved)
      return { ...relative, relatedPatientId: await cardIdOf(unsaved.card, unsaved.isHolder) };
    const contact = await request('create-patient-contact', unsaved.contact);
    if (!contact) throw new Error('the contact was refused');
    return { ...relative, relatedContactId: contact.id };
  };
  /** Returns the organisation as this doctor has it. */
  const ownPayer = async (payer: Payer): Promise<Payer> => {
    // A foreign organisation is added as it was before the user's corrections. These follow in
    // savePayers as an edit of their own, with the added organisation as its base.
    const known = payer.before ?? payer;
    if (!known.isForeign) return known;
    return request('add-payer-organization', { ...known, uuid: known.uuid ?? undefined });
  };
  const savePayers = async (id: number, before: readonly Payer[], after: readonly Payer[]) => {
    const saved: { payer: Payer; own: Payer }[] = [];
    const failed = new Set<Payer>();
    for (const payer of after) {
      // One organisation that fails doesn't stop the rest: it is left out of the list and named in
      // a warning at the end.
      await ownPayer(payer).then(
        (own) => saved.push({ payer, own }),
        () => failed.add(payer),
      );
    }
    const chosen = saved.map(({ own }) => own);
    // The chosen ones come first, so `find` prefers them. If payer 3 was corrected, its old and
    // new versions read as the same object, and the correction doesn't look like a change of
    // payers.
    const known = [...chosen, ...before];
    const list: RecordEdit<'set-patient-payer-organizations', readonly Payer[], { payers: Payer[] }> = {
      record: before,
      // What somebody corrects in an organisation doesn't change who pays.
      read: (payers) => ({
        payers: payers.map((payer) => known.find(({ id }) => id === payer.id) ?? payer),
      }),
      write: ({ payers }) => ({ id, organizationIds: payers.map((payer) => payer.id) }),
      describe: () => ({
        name: t('payerOrganizations.title', 'Organismes payeurs'),
        show: (payers) => (payers as Payer[]).map(({ name }) => name).join(', '),
      }),
    };
    // Stores who pays before the corrections below. A rejection here skips them and goes to the
    // loop over the steps.
    await setPayers(list, { payers: chosen });
    for (const { payer, own } of saved) {
      if (!payer.before) continue;
      const edit: RecordEdit<'update-payer-organization', Payer, ReturnType<typeof payerFields>> = {
        record: own,
        read: payerFields,
        write: (card) => ({ id: own.id, ...card }),
        describe: describePayerField(t),
        together: { address: ['address', 'house_number', 'postal_code', 'city', 'country'] },
      };
      await updatePayer(edit, payerFields(payer)).catch((error) => {
        // An error that carries a present record is passed on, so that the user can go back to the
        // form. Any other adds the payer to the warnings.
        if (presentRecordOf(error)) throw error;
        failed.add(payer);
      });
    }
    for (const { name } of failed) {
      notifyWarning(
        t('payerOrganizations.notSaved', 'L’organisme payeur « {{name}} » n’a pas pu être enregistré.', {
          name,
        }),
      );
    }
  };
  const saveRelatives = async (id: number, before: readonly Relative[], after: readonly Relative[]) => {
    const relations: ReturnType<typeof relationOf>[] = [];
    for (const relative of after) {
      // Tried one by one, so a relative who can't be created is left out with a warning and the
      // others are still saved.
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
    // Proposals are an extra: if the preview fails, the list counts as empty, no question is asked
    // and the relations are saved without them.
    const proposals = await request('preview-patient-relations', { id, relations }).catch(() => []);
    const title = t('patientRelations.proposalsTitle', 'Compléter la famille ?');
    const accepted = proposals.length > 0 ? await askFamily(proposals, title) : [];
    await request('set-patient-relations', { id, relations, accepted, base: before.map(relationOf) });
  };
  return async (
    id: number,
    { before, after, movers }: { before: Family; after: Family & Address; movers: readonly number[] },
  ): Promise<void> => {
    // Relatives are compared by relationOf, so a different name or detail alone saves nothing. A
    // new unsaved one still counts, as it makes the list longer. The addresses go out together,
    // and a failure gives a single warning without calling back the other requests.
    const steps: [boolean, () => Promise<unknown>, string][] = [
      [
        !isSame(before.payers, after.payers),
        () => savePayers(id, before.payers, after.payers),
        t('payerOrganizations.saveError', 'Les organismes payeurs n’ont pas pu être enregistrés.'),
      ],
      [
        !isSame(before.relatives.map(relationOf), after.relatives.map(relationOf)),
        () => saveRelatives(id, before.relatives, after.relatives),
        t('patientRelations.saveRelationsError', 'La famille n’a pas pu être enregistrée.'),
      ],
      [
        movers.length > 0,
        () =>
          Promise.all(
            movers.map((mover) => request('update-patient', { id: mover, ...addressOf(after), base: null })),
          ),
        t(
          'addOrUpdatePatient.familyAddressUpdateError',
          'L’adresse n’a pas pu être changée chez tous les proches.',
        ),
      ],
    ];
    // Waits for each step before the next. A failed step warns and the loop goes on, but an error
    // with a present record leaves the loop, so later steps don't run.
    for (const [isWanted, save, failure] of steps) {
      if (!isWanted) continue;
      await save().catch((error) => {
        if (presentRecordOf(error)) throw error;
        notifyWarning(failure);
      });
    }
  };
}

/**
 * Cuts a relative down to what is stored, without name, detail and `unsaved`. The cast checks
 * nothing, so a missing type must be asked for before the form is saved.
 */
const relationOf = ({ relatedPatientId, relatedContactId, relationType }: Relative) => ({
  relatedPatientId,
  relatedContactId,
  relationType: relationType as RelationType,
});

/**
 * Picks the fields that an edit may change and leaves out id and uuid, so that the base and the
 * typed values have the same keys.
 */
const payerFields = (payer: Payer) => {
  const { name, email, phone, address, house_number, postal_code, city, country } = payer;
  return { name, email, phone, address, house_number, postal_code, city, country };
};

/**
 * Compares by text, so order counts: payers 3 and 5 against 5 and 3 differ and are saved again.
 * Keys must stand in the same order on both sides as well.
 */
const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
