/*
 * Asks for the id and the code and sends them for activation, with a notice on top when an earlier
 * attempt stopped after the signatures. When the service wants agreements signed first, the form
 * passes the user on to the agenda page and opens them there. Other refusals are reported by
 * `useActivation`.
 */
import { Alert, Anchor, Button, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { useActivationFailure } from '../../agreements/activation-failures.ts';
import { openAgendaAgreements } from '../../agreements/agenda-agreements.tsx';
import { notifySuccess } from '../../data/notifications.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { type Access, AccessFields } from './access-fields.tsx';
import { useActivation } from './activate.ts';

/** Activates the online agenda of the window's doctor. The agenda replaces the form once it is there. */
export function DoctorRegistrationForm({
  state,
  onBack,
}: {
  state: AnswerOf<'agenda-activation-state'>;
  /**
   * Left out when there is no earlier choice to return to; the back button then doesn't appear.
   */
  onBack?(): void;
}) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const explain = useActivationFailure();
  const [access, setAccess] = useState<Access>({ doctorId: '', code: '' });
  // No doctor is passed, unlike on the page that moves a whole practice online, where each card
  // names its own.
  const { isActivating, activate } = useActivation({
    onAnswer(answer) {
      // Only 'agreements_required' is handled here. It comes with `success` false but is a normal
      // next step, which is why `useActivation` raises no error for it and the message below is a
      // success.
      if (answer.success || answer.reason !== 'agreements_required') return;
      notifySuccess(
        t(
          'doctorRegistrationForm.signFirstMessage',
          'Il reste deux documents à signer pour activer l’agenda.',
        ),
      );
      // The navigation is skipped on the agenda page itself, and comes before the agreements are
      // opened so that they belong to the page the user ends on.
      if (pathname !== '/calendar') void navigate('/calendar');
      openAgendaAgreements();
    },
  });
  // Spaces alone don't count as filled in. Whether the id is a number isn't checked: 'abc' can be
  // submitted, and `useActivation` sends it as 0.
  const isFilled = Boolean(access.doctorId.trim() && access.code.trim());
  return (
    <Stack maw="32rem" mx="auto" py="lg" w="100%">
      <Text component="h2" fz="lg" fw={600}>
        {t('doctorRegistrationForm.title', 'Activer l’agenda en ligne')}
      </Text>
      {state.documentsSigned && (
        <Alert
          color="yellow"
          title={t('doctorRegistrationForm.activationIncompleteTitle', 'L’activation n’est pas terminée')}
        >
          {state.lastFailureReason
            ? explain(state.lastFailureReason)
            : t(
                'doctorRegistrationForm.activationIncomplete',
                'Vos documents sont signés. Saisissez encore une fois l’ID et le code.',
              )}
        </Alert>
      )}
      <Text c="dimmed">
        {t(
          'doctorRegistrationForm.noIdAlert',
          'L’éditeur vous a envoyé un ID et un code. Vous ne les avez pas ?',
        )}{' '}
        {state.supportEmail ? (
          <>
            {t('doctorRegistrationForm.noIdAlertContinue', 'Écrivez à')}{' '}
            <Anchor href={`mailto:${state.supportEmail}`}>{state.supportEmail}</Anchor>
          </>
        ) : (
          t('doctorRegistrationForm.askSupplier', 'Demandez-les à votre fournisseur de Vuzo.')
        )}
      </Text>
      <Form
        submit={t('doctorRegistrationForm.registerButton', 'Activer')}
        isComplete={isFilled}
        onSubmit={() => activate(access)}
        beside={
          onBack && (
            <Button variant="default" disabled={isActivating} onClick={onBack}>
              {t('agendaModeChoice.back', 'Retour')}
            </Button>
          )
        }
      >
        <AccessFields access={access} onChange={setAccess} autoFocus />
      </Form>
    </Stack>
  );
}
