/*
 * Decides whether the agenda's pages are shown, shown under a banner, or replaced by a notice,
 * depending on which agreements are still unsigned. The gate reads the pending list, opens the
 * dialog unasked or on a window event, and leads away from the agenda when a blocking document is
 * put off. The dialog works through the list and remembers locally what was signed. Once nothing
 * is pending, the gate finishes an activation that was waiting.
 */
import { Alert, Badge, Button, Center, Group, Paper, Stack, Text, Title } from '@mantine/core';
import { useWindowEvent } from '@mantine/hooks';
import { lazy, type PropsWithChildren, Suspense, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { notifyError } from '../data/notifications.ts';
import { fetchAnswer, makeRequest, useAction, useAnswer } from '../data/operations.ts';
import { ExplainedError } from '../data/refusals.ts';
import { text } from '../data/text.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { mainPages } from '../shell/pages/main-page.tsx';
import { Failed, Loading } from '../ui/pages/states.tsx';
import { useActivationFailure } from './activation-failures.ts';
import { isPostponed } from './postponement.ts';
import type { Agreement } from './use-signing.ts';
import { whoSigns } from './who-signs.ts';

/**
 * `lazy` expects a module with a default export, so the named component is wrapped as one. The
 * dialog's code loads when it is first rendered.
 */
const SigningDialog = lazy(async () => ({
  default: (await import('./signing-dialog.tsx')).AgreementSigningDialog,
}));

/**
 * Supplies the dialog's title and the rows of the notice, matched by `type`. The dialog relies on
 * finding an entry, so a new type of pending document needs one here too.
 */
const kinds = [
  {
    type: 'agenda',
    title: text('agreements.agenda', 'Conditions du service « Agenda en ligne »'),
    summary: text('agreements.agendaSummary', 'Ce que le service offre, et ce à quoi chacun s’engage.'),
  },
  {
    type: 'agenda-dpa',
    title: text('agreements.agendaDpa', 'Accord de traitement des données (art. 28 RGPD) – Agenda en ligne'),
    summary: text(
      'agreements.agendaDpaSummary',
      'Comment l’éditeur traite les données de vos patients pour votre compte.',
    ),
  },
];

/**
 * Joins the opener to the gate without a shared parent. An event sent while no gate is mounted has
 * no listener here and isn't kept for later.
 */
const OPEN = 'openAgendaAgreements';

/** Asks the agenda's gate to show the documents, also if they were put off. */
export const openAgendaAgreements = (): boolean => window.dispatchEvent(new Event(OPEN));

/** The doctors for whom this window has already opened the dialog unasked. */
const offeredTo = new Set<string | null>();

/** Wraps the agenda's pages. It offers the unsigned documents beside the page, or instead of it. */
export function AgendaAgreementsGate({ children }: PropsWithChildren) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const installation = useInstallation();
  const { doctor } = installation;
  const isHere = holdsData(installation);
  // Without a doctor nothing is asked. The infinite `staleTime` means age alone doesn't cause a
  // refetch.
  const state = useAnswer('get-agenda-agreements', {}, { staleTime: Infinity, enabled: doctor !== null });
  // Until there is data, these defaults mean nothing pending and nothing blocking.
  const { pending = [], isActivated = false, isActivating = false, mustSignFirst = false } = state.data ?? {};
  const maySign = usePermission('settings.access');
  const isUnread = useIsUnread(state.isError);
  // One document without prior acceptance is enough to block, but only where the server demands
  // signing first and this installation holds the data. If each pending document has a prior
  // acceptance, the page stays open under the banner.
  const isBlocking = mustSignFirst && isHere && pending.some((each) => !each.hasPriorAcceptance);
  // Just the first document counts. If it was put off an hour ago, the dialog isn't due, even when
  // a second one was not postponed.
  const isDue = maySign && pending[0] !== undefined && !isPostponed(pending[0]);
  const [isOpen, setIsOpen] = useState(false);
  // An explicit request skips the checks for postponement and for an earlier offer.
  useWindowEvent(OPEN, () => setIsOpen(true));
  useCompletedActivation(isActivating && pending.length === 0);

  useEffect(() => {
    // A blocking document opens the dialog each time this effect runs and it is due. Any other
    // opens it once per doctor, and since the set lives outside the component, leaving the agenda
    // and coming back doesn't repeat the offer.
    if (!isDue || (!isBlocking && offeredTo.has(doctor))) return;
    offeredTo.add(doctor);
    setIsOpen(true);
  }, [isDue, isBlocking, doctor]);
  useEffect(() => {
    // Runs in the background once the agenda is activated and not blocked. The empty catch keeps a
    // failure from disturbing the user.
    if (isActivated && !isBlocking && isHere)
      makeRequest('send-pending-agenda-agreements', {}, doctor ?? undefined).catch(() => {});
  }, [isActivated, isBlocking, isHere, doctor]);

  // Only the first time: a failed answer is pending again at each retry, which must not close the page.
  if (state.isLoading && !state.isFetched) return <Loading />;
  async function leave() {
    // A failed lookup becomes null and leads to the dossier, so leaving works even when the
    // request doesn't. Only 'invoice' leads elsewhere.
    const main = await fetchAnswer('get-main-page', {}, doctor ?? undefined).catch(() => null);
    await navigate(mainPages[main === 'invoice' ? main : 'dossier']);
  }
  // Closing is enough when the page is usable behind the dialog. When blocked, only the notice is
  // behind it, so the user is taken out of the agenda.
  const later = () => {
    setIsOpen(false);
    if (isBlocking) void leave();
  };
  // Shared by the banner and the notice, which are never shown together. It stands out as filled
  // in the notice.
  const signNow = (
    <Button variant={isBlocking ? 'filled' : 'default'} onClick={() => setIsOpen(true)}>
      {t('agreements.signNow', 'Lire et signer maintenant')}
    </Button>
  );
  // Comes after the hooks, which must run in the same order on each render. `isUnread` implies a
  // failed query, hence the asserted error.
  if (isUnread)
    return (
      <Stack p="lg" align="start">
        <Failed error={state.error!} retry={state.refetch} retrying={state.isFetching} />
        <Button variant="default" onClick={leave}>
          {t('agreements.leave', 'Quitter l’agenda')}
        </Button>
      </Stack>
    );
  return (
    <>
      {maySign && !isBlocking && pending.length > 0 && (
        <Alert color="yellow" radius={0} py="xs" flex="none">
          <Group justify="space-between">
            {t('agreements.banner', 'Documents de l’agenda en ligne à signer : {{total}}', {
              total: pending.length,
            })}
            {signNow}
          </Group>
        </Alert>
      )}
      {isBlocking ? (
        <AgendaAgreementsNotice pending={pending} maySign={maySign}>
          <Button variant="default" onClick={leave}>
            {t('agreements.later', 'Plus tard')}
          </Button>
          {maySign && signNow}
        </AgendaAgreementsNotice>
      ) : (
        children
      )}
      {isOpen && <AgendaAgreementDialog pending={pending} onLater={later} />}
    </>
  );
}

/**
 * Whether it is unknown if an active online agenda has unsigned documents, so that it stays closed. A workstation is
 * never held up, nor is a doctor without the online agenda.
 */
function useIsUnread(isFailed: boolean): boolean {
  const installation = useInstallation();
  const { doctor } = installation;
  // The second query is sent only after the first has failed, for a chosen doctor and where the
  // data is held.
  const enabled = isFailed && doctor !== null && holdsData(installation);
  const { data } = useAnswer('agenda-registration', {}, { enabled });
  // While the registration is loading, or if it can't be read either, `data` is undefined and the
  // agenda stays open. It closes only on a known external id.
  return enabled && Boolean(data?.doctorExternalId);
}

/** Finishes an activation that waited for the signatures. */
function useCompletedActivation(isReady: boolean): void {
  const explain = useActivationFailure();
  const { mutate: complete } = useAction('complete-agenda-activation', {
    onSuccess(answer) {
      // These two reasons mean there is nothing to finish, or that signatures are still required,
      // so neither is reported as an error.
      if (answer.success || ['no_pending_activation', 'agreements_required'].includes(answer.reason)) return;
      notifyError(new ExplainedError(explain(answer.reason)));
    },
  });
  // Users without the permission don't trigger the completion, even when the last signature has
  // arrived.
  const isDue = usePermission('settings.access') && isReady;
  useEffect(() => {
    if (isDue) complete({});
  }, [isDue, complete]);
}

/** Signs the pending documents one after the other. The list shrinks as the signatures are announced. */
export function AgendaAgreementDialog({
  pending,
  doctor,
  onLater,
  onSigned,
}: {
  pending: readonly Agreement[];
  doctor?: string;
  onLater(): void;
  /** Called after the last signature. */
  onSigned?(): void;
}) {
  const { t } = useTranslation();
  const isHere = holdsData(useInstallation());
  const postpone = useAction('postpone-agenda-agreement', { doctor, onError: console.error });
  // Hides a signed document at once, before `pending` has been refreshed. When the refreshed list
  // arrives without it, the leftover id does no harm.
  const [signed, setSigned] = useState<number[]>([]);
  const left = pending.filter(({ id }) => !signed.includes(id));
  // The first one left is shown. Its id is the dialog's key, so the next document starts with
  // fresh reading, address and ticks.
  const [agreement] = left;
  if (!agreement) return null;
  const { title } = kinds.find(({ type }) => type === agreement.type)!;
  function later() {
    // The postponement is recorded only where the data is held. The dialog is put away in either
    // case, without waiting for the answer.
    if (isHere) postpone.mutate({ type: agreement!.type, documentId: agreement!.id });
    onLater();
  }
  return (
    <Suspense>
      <SigningDialog
        key={agreement.id}
        agreement={agreement}
        title={t(title.key, title.french)}
        remaining={left.length}
        doctor={doctor}
        secondary={{ label: t('agreements.later', 'Plus tard'), onClick: later }}
        onAccepted={() => {
          // `left` still includes the document just signed. With two pending, the first signature
          // sees a length of 2 and moves on, and the second sees 1 and calls `onSigned`.
          setSigned([...signed, agreement.id]);
          if (left.length === 1) onSigned?.();
        }}
      />
    </Suspense>
  );
}

/**
 * Shows both kinds, whatever is pending: a kind absent from `pending` gets the signed badge. The
 * buttons come from the gate as children, and users who may not sign read who can instead of the
 * hint about postponing.
 */
function AgendaAgreementsNotice({
  pending,
  maySign,
  children,
}: PropsWithChildren<{ pending: readonly Agreement[]; maySign: boolean }>) {
  const { t } = useTranslation();
  return (
    <Center h="100%" p="lg">
      <Paper withBorder p="xl" maw="44rem">
        <Stack>
          <Title order={1} size="h3">
            {t('agreements.noticeTitle', 'Agenda en ligne – documents à signer')}
          </Title>
          <Text>
            {t(
              'agreements.notice',
              'L’agenda en ligne enregistre des données de vos patients, dont des données de santé, sur l’infrastructure de l’éditeur et les communique hors du cabinet. Son activation suppose la signature des deux documents ci-dessous, dont le contrat de sous-traitance exigé par l’article 28 du RGPD.',
            )}
          </Text>
          {kinds.map(({ type, title, summary }) => (
            <Group key={type} justify="space-between" wrap="nowrap">
              <div>
                <Text fw={600}>{t(title.key, title.french)}</Text>
                <Text c="dimmed" size="sm">
                  {t(summary.key, summary.french)}
                </Text>
              </div>
              {pending.some((each) => each.type === type) ? (
                <Badge flex="none" variant="light" color="yellow">
                  {t('agreements.toSign', 'À signer')}
                </Badge>
              ) : (
                <Badge flex="none" variant="light" color="green">
                  {t('agreements.isSigned', 'Signé')}
                </Badge>
              )}
            </Group>
          ))}
          {maySign ? (
            <Text c="dimmed" size="sm">
              {t(
                'agreements.noticeLater',
                'Si vous n’avez pas le temps maintenant, vous pouvez reporter : l’agenda restera inactif et la demande réapparaîtra à votre prochaine visite.',
              )}
            </Text>
          ) : (
            <Text>{t(whoSigns.key, whoSigns.french)}</Text>
          )}
          <Group justify="end" gap="xs">
            {children}
          </Group>
        </Stack>
      </Paper>
    </Center>
  );
}
