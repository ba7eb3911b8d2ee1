/*
 * Shows the state of the Windows service that can keep the practice open, and runs the actions
 * that hand the practice over, repair, start, restart, take back or remove it. The state is read
 * from the server and polled until the practice is served; actionFor derives the main button from
 * it, and Hints explains what stands in the way. Every button goes through run, which asks for
 * confirmation where needed, calls the operation, stores its result and reads the state again. The
 * password lives in the step itself, so that run can send it and then clear it.
 */
import { Alert, Button, Code, Group, Loader, PasswordInput, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { Form } from '../ui/forms/form.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import {
  actionFor,
  canRemove,
  isOrphanRight,
  isPolicyBlocked,
  isRightMissing,
  returnLabel,
  type ServiceAction,
} from './actions.ts';
import { CopyableCommand } from './copyable-command.tsx';
import { resultText, type ServiceResult } from './result-text.ts';
import { checkFailed, rightMissing, type ServiceClientState, stateText } from './state-text.ts';

const POLL_MS = 5000;
/** Removes a registration that isn't ours; somebody who knows it runs it as administrator. */
const REMOVE_COMMAND = 'sc.exe delete Vuzo';

/**
 * Hands the practice to Windows, so that it stays open without a window, and takes it back. In the banner it only shows
 * while the practice doesn't answer.
 */
export function ServiceHandOverStep({ inClientBanner = false }: { inClientBanner?: boolean }) {
  const { t } = useTranslation();
  // The last outcome in this window. It stays null until an action has answered or failed, and is
  // emptied before each new one.
  const [result, setResult] = useState<ServiceResult | null>(null);
  const [password, setPassword] = useState('');
  // One flag for all operations: it stops the polling, shows the loader and disables every button,
  // so two operations can't overlap from here.
  const [isActing, setActing] = useState(false);
  const read = useAnswer(
    'get-service-state',
    { whenOffline: inClientBanner },
    {
      // Polls every five seconds only while the state is known, available and not yet served. An
      // undefined serving still polls; before the first answer, during an action or once served,
      // the interval is false. Without the pause, a poll could show a half-finished state in the
      // middle of a hand-over.
      refetchInterval: ({ state: { data } }) =>
        !isActing && data?.available === true && data.serving !== true && POLL_MS,
    },
  );
  // The empty onError leaves the telling to run, which catches the rejection and shows it in the
  // step's own alert. A refusal that comes as an answer arrives through onSuccess like a success
  // does.
  const outcome = { onError: () => {}, onSuccess: setResult };
  // All operations are set up on each render, whichever is offered, because hooks must run in the
  // same order; for the same reason this stands before the early return below.
  const acts = {
    'hand-over-to-service': useAction('hand-over-to-service', outcome),
    'repair-service': useAction('repair-service', outcome),
    'start-service': useAction('start-service', outcome),
    'restart-service': useAction('restart-service', outcome),
    'return-to-server': useAction('return-to-server', outcome),
    'remove-service': useAction('remove-service', outcome),
  };
  const state = read.data;
  // In the banner, serving must be exactly false: while it is undefined the banner stays hidden
  // instead of raising an alarm. Elsewhere it is enough that the state is available.
  if (!state?.available || (inClientBanner && state.serving !== false)) return null;

  const action = actionFor(state);
  const isServer = state.role === 'server';
  // What happened in this window goes before the failure that the state remembers. That stored
  // failure gets success false, so that resultText words it as one.
  const shown = result ?? (state.lastFailure && { ...state.lastFailure, success: false });
  // Null both when there is no outcome and when a success needs no words; in either case no alert
  // is drawn.
  const said = shown && resultText(t, shown, { account: state.account, isServer });
  const run = async (operation: keyof typeof acts) => {
    // Asked before anything changes, so declining leaves the earlier result and the typed password
    // in place.
    if (!(await isWanted(operation))) return;
    setResult(null);
    setActing(true);
    try {
      // The operations take different inputs, and one call can't satisfy the types of all of them,
      // hence the cast. The compiler therefore doesn't check this object. The password is null
      // when the offered action asks for none.
      await acts[operation].mutateAsync({ password: action?.needsPassword ? password : null } as never);
    } catch (error) {
      // The code unknown is in neither table of resultText and there is no step, so the message is
      // shown in the general sentence: "timeout" becomes "Windows répond : timeout".
      setResult({ success: false, errorCode: 'unknown', message: (error as Error).message });
    } finally {
      // Cleared after a failure as well, so the password doesn't linger in the form and has to be
      // typed again for the next attempt.
      setPassword('');
      setActing(false);
      // Reads the new state at once, since polling may be off by now. It isn't awaited: the
      // buttons are free again before the answer is there.
      void read.refetch();
    }
  };

  // True lets the operation go on. Handing over, taking back and removing are confirmed first;
  // starting, restarting and repairing pass without a question. The state is checked again inside
  // because TypeScript doesn't carry the early return's narrowing into a hoisted function.
  async function isWanted(operation: keyof typeof acts): Promise<boolean> {
    if (operation === 'hand-over-to-service')
      return confirm({
        title: t(
          'econnectorSaasDockerModal.checklist.steps.vuzo.confirmHandOverTitle',
          'Garder le cabinet ouvert en permanence ?',
        ),
        message: t(
          'econnectorSaasDockerModal.checklist.steps.vuzo.confirmHandOverMessage',
          'Vuzo se ferme sur cet ordinateur, puis s’ouvre à nouveau : reconnectez-vous ensuite. Les autres postes attendent quelques secondes.',
        ),
        yes: t('econnectorSaasDockerModal.checklist.steps.vuzo.enable', 'Ouvrir le cabinet en permanence'),
        isHarmless: true,
      });
    const rightGoes = (account = '') =>
      t(
        'econnectorSaasDockerModal.checklist.steps.vuzo.confirmReturnRight',
        'Le droit de Windows donné pour cela à {{account}} est retiré.',
        { account },
      );
    const restarts = t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.confirmRestartServer',
      'Vuzo se ferme, puis s’ouvre à nouveau. Les autres postes attendent quelques secondes.',
    );
    // The sentence about the withdrawn right is added only if the application itself granted that
    // right; one that existed before is not announced as removed. Otherwise the filter drops it
    // and the restart sentence stands alone.
    if (operation === 'return-to-server')
      return confirm({
        title: t(
          'econnectorSaasDockerModal.checklist.steps.vuzo.confirmReturnTitle',
          'Reprendre le cabinet dans cette fenêtre ?',
        ),
        message: [restarts, state?.available && state.logonRightGrantedByZuv && rightGoes(state.account)]
          .filter(Boolean)
          .join(' '),
        yes: t(returnLabel.key, returnLabel.french),
        isHarmless: true,
      });
    // Whatever is left by now needs no confirmation, except removal.
    if (operation !== 'remove-service') return true;
    // The same operation has two meanings here. With an orphan right the service is already off
    // and only the right goes, so the text says that work continues; otherwise it warns that the
    // other workstations will depend on this window.
    return confirm({
      title: t(
        'econnectorSaasDockerModal.checklist.steps.vuzo.confirmTitle',
        'Ne plus garder le cabinet ouvert ?',
      ),
      message:
        state?.available && isOrphanRight(state)
          ? t(
              'econnectorSaasDockerModal.checklist.steps.vuzo.confirmRightMessage',
              'Windows retire à {{account}} un droit qui ne sert plus. Le cabinet travaille comme avant.',
              { account: state.account },
            )
          : t(
              'econnectorSaasDockerModal.checklist.steps.vuzo.confirmMessage',
              'Les autres postes n’auront accès aux données que si Vuzo est ouvert ici.',
            ),
      yes: t('econnectorSaasDockerModal.checklist.steps.vuzo.disable', 'Ne plus garder ouvert'),
    });
  }

  // A group policy that forbids or withdraws the right makes a hand-over or start pointless until
  // it is changed. Taking the practice back doesn't need the right, so it stays possible.
  const isBlocked = isPolicyBlocked(state) && action?.operation !== 'return-to-server';
  // The state line turns red only on a client that isn't served; on the server the practice is
  // open in any case. The second button never appears in the banner, nor when the main one already
  // takes the practice back, so the same action isn't offered twice. On the server it removes the
  // service, on a client it returns the practice.
  return (
    <Stack gap="sm">
      {isServer && (
        <Text>
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.intro',
            'Windows peut garder le cabinet ouvert, même quand personne n’est connecté à cet ordinateur.',
          )}
        </Text>
      )}
      <Group gap="sm" wrap="nowrap" align="start" role="status">
        {isActing && <Loader size="xs" mt={3} />}
        <Text c={isServer || state.serving ? undefined : 'red'}>{stateText(t, state)}</Text>
      </Group>
      <Hints state={state} inBanner={inClientBanner} isForeign={result?.errorCode === 'service_other'} />
      {said && (
        <Alert color={shown.success ? 'green' : 'red'} role="alert">
          {said}
        </Alert>
      )}
      {action?.needsPassword ? (
        <WithPassword
          action={action}
          account={state.account ?? ''}
          password={password}
          onChange={setPassword}
          isBlocked={isBlocked || isActing}
          onSubmit={() => run(action.operation)}
        />
      ) : (
        action && (
          <Group>
            <Button
              loading={isActing}
              disabled={isBlocked}
              variant={inClientBanner ? 'filled' : 'default'}
              onClick={() => run(action.operation)}
            >
              {t(action.label.key, action.label.french)}
            </Button>
          </Group>
        )
      )}
      {!inClientBanner && canRemove(state) && action?.operation !== 'return-to-server' && (
        <Group>
          <Button
            {...(isServer ? { variant: 'subtle', color: 'red' } : { variant: 'default' })}
            disabled={isActing}
            onClick={() => run(isServer ? 'remove-service' : 'return-to-server')}
          >
            {isServer
              ? t('econnectorSaasDockerModal.checklist.steps.vuzo.disable', 'Ne plus garder ouvert')
              : t(returnLabel.key, returnLabel.french)}
          </Button>
        </Group>
      )}
    </Stack>
  );
}

/**
 * The main action as a form, for when Windows needs the account's password. It keeps no state of
 * its own: the value belongs to the step, which empties it after each attempt.
 */
function WithPassword(props: {
  action: ServiceAction;
  account: string;
  password: string;
  onChange(password: string): void;
  /**
   * Covers both a blocking policy and a running action; either one disables the field and the
   * submit button.
   */
  isBlocked: boolean;
  onSubmit(): Promise<void>;
}) {
  const { t } = useTranslation();
  // An empty password can't be submitted. The value is compared as typed, without trimming,
  // because spaces can be part of a password.
  return (
    <Form
      guard={false}
      submit={t(props.action.label.key, props.action.label.french)}
      isComplete={!props.isBlocked && props.password !== ''}
      onSubmit={props.onSubmit}
    >
      <PasswordInput
        maw="26rem"
        autoComplete="off"
        label={t(
          'econnectorSaasDockerModal.checklist.steps.vuzo.password',
          'Mot de passe Windows de {{account}}',
          { account: props.account },
        )}
        value={props.password}
        disabled={props.isBlocked}
        onChange={(event) => props.onChange(event.currentTarget.value)}
      />
    </Form>
  );
}

/** What stands in the way, with the path to whoever can change it. */
function Hints({
  state,
  inBanner,
  isForeign,
}: {
  state: ServiceClientState;
  inBanner: boolean;
  /**
   * True when the last action here was refused because the service is someone else's. The removal
   * command then shows even if the state doesn't say so.
   */
  isForeign: boolean;
}) {
  const { t } = useTranslation();
  // The account falls back to an empty string, which also hides the line naming the account that
  // Windows uses.
  const { account = '', gpoConflict, gpoDenied, gpoErrors } = state;
  // For these two states the policy alert is left out, as it concerns only a service of our own,
  // and the removal command is shown instead. An unknown owner is not among them, so no command is
  // offered for it on that ground.
  const isOthers = state.state === 'other' || state.state === 'unreadable';
  // The hints are independent and several can show together, with two exceptions. A missing right
  // is not mentioned while a policy blocks it, because the policy alert names the cause. Within
  // that alert a conflict goes before a denial, so if both are set only the conflict's policy is
  // named. The removal command stays out of the banner.
  return (
    <>
      {state.installMissing && (
        <Text>
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.state.installMissing',
            'Le dossier du programme manque : {{path}}. Réinstallez Vuzo.',
            { path: state.installMissing },
          )}
        </Text>
      )}
      {state.installError && <Text>{checkFailed(t, state.installError)}</Text>}
      {state.serving && account && (
        <Text c="dimmed">
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.account',
            'Windows ouvre le cabinet avec le compte {{account}}.',
            { account },
          )}
        </Text>
      )}
      {isRightMissing(state) && !isPolicyBlocked(state) && <Text>{rightMissing(t, state)}</Text>}
      {isOrphanRight(state) && (
        <Text>
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.orphanRight',
            '{{account}} garde un droit de Windows dont Vuzo ne se sert plus.',
            { account },
          )}
        </Text>
      )}
      {state.unfinishedHandOver && (
        <Text>
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.unfinishedHandOver',
            'Un passage précédent n’a pas abouti.',
          )}
        </Text>
      )}
      {!isOthers && (gpoConflict || gpoDenied) && (
        <Alert color="yellow">
          {gpoConflict
            ? t(
                'econnectorSaasDockerModal.checklist.steps.vuzo.gpoConflict',
                'La stratégie de groupe « {{policy}} » retirerait à {{account}} le droit d’ouvrir le cabinet. Son administrateur peut l’ajouter ici :',
                { policy: gpoConflict, account },
              )
            : t(
                'econnectorSaasDockerModal.checklist.steps.vuzo.gpoDenied',
                'La stratégie de groupe « {{policy}} » interdit à {{account}} d’ouvrir le cabinet. Son administrateur peut le permettre ici :',
                { policy: gpoDenied, account },
              )}
          <Code block mt="xs" style={{ whiteSpace: 'pre-wrap' }}>
            {t(
              'econnectorSaasDockerModal.checklist.steps.vuzo.gpoPath',
              'Configuration ordinateur > Paramètres Windows > Paramètres de sécurité > Stratégies locales > Attribution des droits utilisateur > Ouvrir une session en tant que service',
            )}
          </Code>
          <Text mt="xs">
            {t(
              'econnectorSaasDockerModal.checklist.steps.vuzo.gpoAfter',
              'Ensuite, vous pourrez continuer ici.',
            )}
          </Text>
        </Alert>
      )}
      {gpoErrors && gpoErrors.length > 0 && (
        <Text>
          {t(
            'econnectorSaasDockerModal.checklist.steps.vuzo.result.gpoUnknown',
            'Les stratégies de groupe de Windows sont illisibles : {{policies}}',
            { policies: gpoErrors.join('; ') },
          )}
        </Text>
      )}
      {!inBanner && (isOthers || isForeign) && (
        <>
          <Text>
            {t(
              'econnectorSaasDockerModal.checklist.steps.vuzo.otherHint',
              'Si elle ne sert plus, un administrateur peut l’enlever avec cette commande :',
            )}
          </Text>
          <CopyableCommand command={REMOVE_COMMAND} />
        </>
      )}
    </>
  );
}
