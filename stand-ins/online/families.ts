/*
 * Answers which relatives a patient keeps in the app and links a doctor's patient cards to
 * accounts. Both work on the shared accounts: the link routes write an account's cards under the
 * doctor's id, and the family route reads them there for each relative.
 */
import { json } from '../harness.ts';
import type { AppAccount, Backend } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

/** The families that patients keep in the app, and the cards that doctors linked to their accounts. */
export function familyRoutes({ accounts }: Backend): Routes {
  // Ids come as text from a path and as they were sent from a body, so they are converted before
  // comparing.
  const find = (id: unknown) => accounts.find((account) => account.id === Number(id));
  return forSignedDoctors({
    'POST /patients/family/by-ids'(request, doctor) {
      const { patientIds } = bodyOf(request) ?? {};
      if (!Array.isArray(patientIds)) return refusal(400, 'patientIds is required');
      const familyOf = ({ family = [] }: AppAccount) =>
        family.flatMap(({ patientId, relationshipType }) => {
          // Takes out the keys, the cards and the relative's own family, so that none of them
          // reaches the answer through person. Each patientId must belong to an account, or this
          // throws.
          const { privateKey, publicKey, cards, family: own, id, ...person } = find(patientId)!;
          return { ...person, patientId, relationshipType, doctorExternalPatientId: cards?.[doctor!.id] };
        });
      // Unknown ids drop out silently, and an id sent twice ends as one entry in the answer.
      const known = patientIds.flatMap((id) => find(id) ?? []);
      return json({ families: Object.fromEntries(known.map((account) => [account.id, familyOf(account)])) });
    },
    /** A card stands for one account, so its former account loses it. */
    'POST /calendar/patients/:id/link'(request, doctor) {
      const account = find(request.params.id);
      const { externalPatientId, verified } = bodyOf(request) ?? {};
      if (!account) return refusal(404, 'Patient not found', 'not_found');
      if (!externalPatientId || typeof verified !== 'boolean')
        return refusal(400, 'externalPatientId and verified are required');
      // Has to run before the new link is set. The other way round it would find the card on the
      // new account too and clear it again.
      for (const { cards } of accounts)
        if (cards && cards[doctor!.id] === externalPatientId) cards[doctor!.id] = null;
      account.cards = { ...account.cards, [doctor!.id]: externalPatientId };
      return json({ success: true });
    },
    'DELETE /calendar/patients/:id/link'({ params }, doctor) {
      const account = find(params.id);
      if (!account) return refusal(404, 'Patient not found', 'not_found');
      // The null removes this doctor's link and leaves the cards of other doctors.
      account.cards = { ...account.cards, [doctor!.id]: null };
      return json({ success: true });
    },
  });
}
