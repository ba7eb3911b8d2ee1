/*
 * Drives the signing of one agreement as a React hook. A code is requested for an email address,
 * the typed code is checked, and the details that the check returned are sent back with the
 * caller's evidence as the acceptance. Each step goes through the run helper, which shows one step
 * as running and turns a thrown error into the displayed failure. Refusals that come back as
 * ordinary answers go through a second path, where an agreement that is already accepted ends the
 * process as a success.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SigningReason } from '#backend/agreements/signing.ts';
import { isAgendaAgreement } from '#shared/agreements/agreements.ts';
import { Refusal } from '../data/bridge.ts';
import { notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, makeRequest } from '../data/operations.ts';
import { ExplainedError, errorText } from '../data/refusals.ts';

export type Agreement = NonNullable<AnswerOf<'get-pending-agreement'>>;
/**
 * Only the successful form of the answer is kept, so a non-null value in state proves that the
 * code was accepted.
 */
type Verified = Extract<AnswerOf<'verify-agreement-code'>, { verified: true }>;
type Step = 'request' | 'verify' | 'sign';

/**
 * Agenda agreements use their own three operations. The const assertions keep the names as literal
 * types, which lets makeRequest tie each name to its input and answer.
 */
const operationsOf = (type: string) =>
  isAgendaAgreement(type)
    ? ({
        request: 'request-agenda-agreement-code',
        verify: 'verify-agenda-agreement-code',
        sign: 'accept-agenda-agreement',
      } as const)
    : ({
        request: 'request-agreement-code',
        verify: 'verify-agreement-code',
        sign: 'accept-agreement',
      } as const);

/** The steps of a signature: no code yet, code sent, verified, signed. */
export function useSigning(
  { id, type, version, doctor: card }: Agreement,
  doctor: string | undefined,
  onAccepted: () => void,
) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState(card?.email?.trim().toLowerCase() ?? '');
  const [isSent, setIsSent] = useState(false);
  const [verified, setVerified] = useState<Verified | null>(null);
  const [running, setRunning] = useState<Step | null>(null);
  const [failure, setFailure] = useState<{ step: Step; message: string } | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  const names = operationsOf(type);
  const request = { type, version, documentId: id, email: typed.trim().toLowerCase() };

  // Reasons listed here have a text of their own. The map is partial, so any other reason falls
  // back to the sentence that the calling step passes in.
  const reasons: Partial<Record<SigningReason, string>> = {
    unreachable: errorText(new Refusal('Signing service unreachable')),
    document_unavailable: errorText(new Refusal('Current pending agreement not found')),
    not_activated: errorText(new Refusal('Doctor secret public key not found')),
    too_many_attempts: errorText(new Refusal('too_many_attempts')),
  };

  // The failure is cleared when the next step starts, but hasFailed stays true for as long as the
  // hook is mounted.
  function fail(step: Step, message: string) {
    setFailure({ step, message });
    setHasFailed(true);
  }

  function endAsAlreadySigned() {
    notifySuccess(
      t('agreements.alreadySigned', 'Ce document a déjà été signé sur un autre poste du cabinet.'),
    );
    onAccepted();
  }

  const refused = (step: Step, reason: SigningReason, otherwise: string) =>
    reason === 'already_accepted' ? endAsAlreadySigned() : fail(step, reasons[reason] ?? otherwise);

  // A step asked for while the rendered state shows another one running is dropped silently. The
  // catch comes before the last line, so running is reset after a failure too and the buttons
  // don't stay blocked.
  async function run(step: Step, action: () => Promise<void>) {
    if (running) return;
    setRunning(step);
    setFailure(null);
    await action().catch((error) => fail(step, errorText(error)));
    setRunning(null);
  }

  // Used when the address changes, because a code sent to the former address says nothing about
  // the new one, and when the signing request throws.
  function startAgain() {
    setIsSent(false);
    setVerified(null);
  }

  return {
    typed,
    email: request.email,
    isSent,
    verified,
    running,
    failure,
    hasFailed,
    setAddress(address: string) {
      setTyped(address);
      startAgain();
    },

    requestCode: () =>
      run('request', async () => {
        const answer = await makeRequest(names.request, request, doctor);
        if (answer.sent) setIsSent(true);
        else
          refused(
            'request',
            answer.reason,
            t(
              'agreements.codeNotSent',
              'Le code n’a pas pu être envoyé. Vérifiez l’adresse et votre connexion.',
            ),
          );
      }),

    verifyCode: (code: string) =>
      run('verify', async () => {
        const answer = await makeRequest(names.verify, { ...request, code }, doctor);
        if (answer.verified) setVerified(answer);
        else refused('verify', answer.reason, t('agreements.wrongCode', 'Code invalide ou expiré'));
      }),

    sign: (evidence: object) =>
      run('sign', async () => {
        // Must be called only after verifyCode has succeeded, since verified is null until then.
        // The rendered text is taken out and not sent back.
        const { renderedText: _, ...signingData } = verified!;
        // Later spreads win: evidence replaces a verified field of the same name, and documentId
        // is always that of the agreement on screen.
        const acceptanceData = { ...signingData, ...evidence, documentId: id };
        const answer = await makeRequest(names.sign, { type, acceptanceData }, doctor).catch((error) => {
          // The ticket is good for one attempt.
          startAgain();
          // Other errors pass on unchanged to the catch in run, which words them. Only the
          // unreachable service gets a text saying that nothing was signed.
          if (!(error instanceof Refusal && error.code === 'Signing service unreachable')) throw error;
          throw new ExplainedError(
            t(
              'agreements.notTransmitted',
              'La transmission n’a pas abouti, la signature n’a donc pas été enregistrée. Réessayez, ou reportez la signature.',
            ),
          );
        });
        // Returning here keeps onAccepted from being called twice, as endAsAlreadySigned calls it
        // itself.
        if (answer.alreadyAccepted) return endAsAlreadySigned();
        if (answer.copyPending)
          notifyWarning(
            t(
              'agreements.copyPending',
              'Votre acceptation et ses éléments de preuve sont archivés. L’envoi de votre copie par email est en attente et sera réessayé.',
            ),
          );
        else
          notifySuccess(
            t(
              'agreements.signed',
              'Votre acceptation et ses éléments de preuve sont archivés. Une copie a été envoyée à votre adresse professionnelle.',
            ),
          );
        onAccepted();
      }),
  };
}
export type Signing = ReturnType<typeof useSigning>;
