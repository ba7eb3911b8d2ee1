/*
 * Imports a family member from the app and settles with the user whether an existing link may be
 * replaced. `useFamilyImport` sends the request, and as long as the answer is a question, it shows
 * `RelinkQuestion` and sends the request again with what the user has confirmed. A refusal ends
 * the import without a message, and an error is reported once.
 */
import { Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { notifyFailure, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, type InputOf, useRequest } from '../../data/operations.ts';
import { FamilyRelationsList, RelationsLimitation } from '../../patients/form/family-relations-list.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';

export type FamilyMember = AnswerOf<'patient-families'>[string][number];
/**
 * The one kind of answer that asks for consent, picked out of the operation's answers by its
 * literal `true`.
 */
type Question = Extract<AnswerOf<'import-family-member'>, { requiresRelinkConfirmation: true }>;

/**
 * Brings a member of a patient's family in the app to this doctor, and asks before an account or a card changes hands.
 * `anchor` is the patient's card and account.
 */
export function useFamilyImport(
  anchor: Pick<InputOf<'import-family-member'>, 'anchorLocalPatientId' | 'anchorBackendPatientId'>,
) {
  const { t } = useTranslation();
  const ask = useRequest();
  const [isImporting, setImporting] = useState(false);

  // `existingLocalPatientId` is the card that the user chose for the member. It stays undefined if
  // he chose none.
  async function bring(member: FamilyMember, existingLocalPatientId?: number) {
    let request: InputOf<'import-family-member'> = { ...anchor, member, existingLocalPatientId };
    // A loop, because a confirmed request may be answered with a question again, for instance if
    // the links have changed while the user was reading. It ends with a final answer, a refusal or
    // an error.
    while (true) {
      const answer = await ask('import-family-member', request);
      // The import is done. With `backendIdConflict` just the relation was added and the account
      // stayed with another card, which calls for a warning in place of the success.
      if (!('requiresRelinkConfirmation' in answer)) {
        if (answer.backendIdConflict)
          notifyWarning(
            t(
              'calendar.family.accountElsewhere',
              'Le lien de famille est ajouté. Le compte de l’application reste lié à une autre fiche.',
            ),
          );
        else notifySuccess(t('calendar.family.importSuccess', 'La fiche est liée à la famille.'));
        return;
      }
      const isSure = await confirm({
        title: t('calendar.family.relinkTitle', 'Remplacer la liaison de cette fiche ?'),
        message: <RelinkQuestion question={answer} member={member} />,
        yes: t('calendar.family.relinkConfirmButton', 'Remplacer la liaison'),
      });
      if (!isSure) return;
      // Sends back exactly what the user was shown, with the values of the latest question
      // replacing those of an earlier round. If account 41 is to be replaced and cards 7 and 9
      // lose the member's account, this sends 41 and `[7, 9]`.
      request = {
        ...request,
        existingLocalPatientId: answer.memberLocalPatientId,
        confirmRelink: true,
        replacedBackendPatientId: answer.currentOwnerBackendId,
        memberAccountDossierIds: answer.memberAccountDossiers.map(({ id }) => id),
      };
    }
  }
  return {
    isImporting,
    // `isImporting` stays true while a question is open, since `bring` waits for the reply. Errors
    // are caught before the last line, so the flag is cleared after a failure or a refusal too.
    async importMember(member: FamilyMember, existingLocalPatientId?: number) {
      setImporting(true);
      await bring(member, existingLocalPatientId).catch((error) =>
        notifyFailure(t('calendar.family.importFailed', 'La fiche n’a pas pu être liée'), error),
      );
      setImporting(false);
    },
  };
}

export const memberName = ({ lastName, maidenName, firstName }: FamilyMember): string =>
  joined(' ', lastName, maidenName, firstName);

function RelinkQuestion({ question, member }: { question: Question; member: FamilyMember }) {
  const { t } = useTranslation();
  // The owner's name may be missing. The general phrase then stands both in the line of the card
  // and above its relations.
  const owner = question.currentOwner ?? t('calendar.family.relinkFormerPatient', 'l’ancien patient');
  const name = memberName(member);
  return (
    <Stack gap="xs">
      {question.confirmationOutdated && (
        <Text c="var(--mantine-color-orange-text)">
          {t('calendarLinks.changedMeanwhile', 'La situation a changé entre-temps. Vérifiez votre choix.')}
        </Text>
      )}
      <Text>
        {t('calendar.family.relinkDossierLabel', 'Fiche : {{card}}', {
          card: joined(' · ', owner, formatMatricule(question.currentOwnerMatricule)),
        })}
      </Text>
      <Text>
        {t('calendar.family.relinkNewLabel', 'Compte de l’application à lier : {{member}}', {
          member: joined(' · ', name, formatMatricule(member.matricule)),
        })}
      </Text>
      {question.currentOwnerBackendId && (
        <Text c="var(--mantine-color-orange-text)">
          {t(
            'calendar.family.relinkWarning',
            'Cette fiche est liée à un autre compte (n° {{account}}). Celui de {{member}} prendra sa place.',
            { account: question.currentOwnerBackendId, member: name },
          )}
        </Text>
      )}
      <FamilyRelationsList relations={question.dossierFamilyRelations} dossier={owner} />
      {question.memberAccountDossiers.map((card) => {
        // These are the cards whose ids go back with the consent, so the user sees each one that
        // he confirms, along with its family relations.
        const dossier = fullName(card);
        return (
          <div key={card.id}>
            <Text>
              {t(
                'calendar.family.memberAccountLeavesDossier',
                'Le compte de {{member}} quitte la fiche de {{dossier}}.',
                { member: name, dossier: joined(' · ', dossier, formatMatricule(card.matricule)) },
              )}
            </Text>
            <FamilyRelationsList relations={card.familyRelations} dossier={dossier} />
          </div>
        );
      })}
      <RelationsLimitation />
    </Stack>
  );
}
