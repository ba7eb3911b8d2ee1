/*
 * Lets the user pick a doctor's account and leads him through whatever stands between the click
 * and the open account. Each attempt goes through the open-doctor action, whose refusals decide
 * what comes next: a personal password, a server password, or a question whether to go on with
 * another server. The last two end in a new attempt to open the same doctor. The page also opens a
 * doctor without a click, when the address names one or the installation has only one. Around the
 * list stand the pages offered at the start, the choice of role and the connection of other
 * workstations.
 */
import { Anchor, Stack, Title } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate, useSearchParams } from 'react-router';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { useAction } from '../data/operations.ts';
import { useInstallation, usePages } from '../shell/context.ts';
import { SlotContent } from '../shell/extensions.tsx';
import { holdsData, isOffered } from '../shell/page.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Loading } from '../ui/pages/states.tsx';
import { PasswordPrompt } from '../users/password-prompt.tsx';
import { ChoiceCard, ChoiceCards } from './choice-card.tsx';
import { DoctorCard } from './doctor-card.tsx';
import { asksForPassword, type OtherServer, otherServerOf, useOtherServerWords } from './other-server.ts';
import { ServerPasswordPrompt } from './server-password-prompt.tsx';
import { ServerStatus } from './server-status.tsx';

// Most starts need none of them, so the entry script goes without them.
const clientDoctors = { load: async () => (await import('./client-doctors.tsx')).ClientDoctors };
const updatePanel = { load: async () => (await import('../updates/update-panel.tsx')).UpdatePanel };
/**
 * As with the other slots here, the dynamic import runs only when load is called, so merely
 * importing this page doesn't fetch the step.
 */
const serviceStep = {
  load: async () => (await import('../windows-service/service-step.tsx')).ServiceHandOverStep,
};
const otherWorkstations = {
  load: async () => (await import('./other-workstations.tsx')).OtherWorkstationsDialog,
};

/** Whose account this window shall open. */
export function DoctorSelectionPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { doctors, isClient, isMulti, isServiceClient } = installation;
  const navigate = useNavigate();
  const [isConnecting, connectOthers] = useState(false);
  const active = doctors.filter((doctor) => !doctor.archived);
  const archived = doctors.filter((doctor) => doctor.archived);
  // Only the first render counts: if all the doctors are archived by then, they are listed at once
  // instead of hiding behind the link. Later changes to the list don't switch it.
  const [withArchived, showArchived] = useState(active.length === 0);
  /** The doctor for whom a password is being asked. */
  const [asked, ask] = useState<{ doctor: string; for: 'person' | 'server'; address?: string } | null>(null);
  // The doctor of the latest attempt, kept in a ref so that an error handler reads the current
  // value and not that of an older render.
  const chosen = useRef('');
  const open = useAction('open-doctor', {
    onMutate: ({ doctor }) => {
      chosen.current = doctor;
    },
    onError: (error, { doctor }) => {
      // Attempts can overlap. If A is clicked and then B, a late failure of A finds B in the ref
      // and is dropped, so no prompt for A covers the opening of B.
      if (doctor !== chosen.current) return;
      // An error that is no Refusal matches neither of the code checks and goes on to the test for
      // another server, then to a plain notification.
      const code = error instanceof Refusal ? error.code : '';
      if (code === 'missing_user_password') ask({ doctor, for: 'person' });
      else if (['missing_token', 'invalid_token'].includes(code)) ask({ doctor, for: 'server' });
      else if (otherServerOf(error)) void offer(doctor, otherServerOf(error)!);
      else notifyError(error);
    },
  });
  const otherServer = useOtherServerWords();
  // Follows a yes to another server. Success only connects, so the doctor still has to be opened;
  // if the server wants its password, the prompt gets the address that was just tried, not the one
  // known before.
  const connect = useAction('connect-doctor', {
    onSuccess: (_, { doctor }) => openDoctor(doctor),
    onError(error, { doctor, addresses }) {
      if (asksForPassword(error)) ask({ doctor, for: 'server', address: addresses?.[0] });
      else notifyError(error);
    },
  });
  // The title falls back to the code, because a doctor named in the address need not be in the
  // list.
  const offer = async (doctor: string, other: OtherServer) => {
    const question = {
      title: doctors.find(({ codePrestataire }) => codePrestataire === doctor)?.name ?? doctor,
      message: otherServer.explain(other),
      yes: otherServer.goOn,
    };
    if (await confirm(question)) connect.mutate({ doctor, addresses: [other.address] });
  };
  const chooseRole = useAction('choose-role');
  // Shared by the cards, the search on client workstations and both ways of connecting to a
  // server. Any prompt closes first, and a new refusal can open the next one.
  const openDoctor = (doctor: string) => {
    ask(null);
    open.mutate({ doctor });
  };

  const forget = useAction('forget-doctor');
  // Nothing is sent until the question is answered with yes.
  const forgetDoctor = async ({ codePrestataire, name }: { codePrestataire: string; name: string }) => {
    const question = {
      title: t('multiDb.forget', 'Retirer {{name}} de ce poste', { name }),
      message: t('multiDb.forgetMessage', 'Ses données restent sur le serveur du cabinet.'),
      yes: t('userManagement.remove', 'Retirer'),
    };
    if (await confirm(question)) forget.mutate({ codePrestataire });
  };

  const [search, setSearch] = useSearchParams();
  const wanted = search.get('doctor');
  // An installation for one doctor has nothing to choose from.
  const only = isMulti || isClient ? undefined : doctors[0]?.codePrestataire;
  // Replacing the history entry without the parameter keeps Back or a reload from opening the
  // doctor again. The change makes the effect run once more with wanted null; where isMulti or
  // isClient holds, only is undefined too, so that second run opens nothing.
  useEffect(() => {
    if (wanted) setSearch({}, { replace: true });
    const doctor = wanted ?? only;
    if (doctor) open.mutate({ doctor });
  }, [wanted, only, setSearch, open.mutate]);

  // Pages meant for a start without a doctor drop out as soon as there is one, even if he is
  // archived.
  const offers = usePages().filter(
    (page) =>
      page.atStart?.offer &&
      isOffered(page, installation) &&
      !(page.atStart.onlyWithoutDoctor && doctors.length),
  );
  // With a single doctor there is nothing to show until opening fails; then the page appears, so
  // that a prompt has its place and the card allows another try. This return has to stay below the
  // hooks, which must run in every render.
  if (only && !open.error) return <Loading />;
  // Looked up anew in each render, so a prompt also disappears when its doctor leaves the list.
  const askedDoctor = doctors.find(({ codePrestataire }) => codePrestataire === asked?.doctor);
  return (
    <Stack gap="lg">
      <Title order={1}>
        {doctors.length
          ? t('multiDb.title', 'Quel compte ouvrir ?')
          : t('multiDb.none', 'Pour quel médecin travaillez-vous ?')}
      </Title>
      {isServiceClient && <SlotContent slot={serviceStep} props={{ inClientBanner: true }} />}
      {doctors.length > 0 && (
        <ChoiceCards>
          {[...active, ...(withArchived ? archived : [])].map((doctor, index) => (
            <DoctorCard
              key={doctor.codePrestataire}
              doctor={doctor}
              hint={doctor.archived ? t('multiDb.archived', 'Archivé') : undefined}
              status={isClient && <ServerStatus doctor={doctor.codePrestataire} />}
              autoFocus={index === 0}
              busy={open.isPending && open.variables.doctor === doctor.codePrestataire}
              onClick={() => openDoctor(doctor.codePrestataire)}
              onForget={isClient && !isServiceClient ? () => forgetDoctor(doctor) : undefined}
            />
          ))}
        </ChoiceCards>
      )}
      {archived.length > 0 && !withArchived && (
        <Anchor component="button" type="button" ta="start" onClick={() => showArchived(true)}>
          {t('multiDb.archivedDoctors', 'Médecins archivés ({{count}})', { count: archived.length })}
        </Anchor>
      )}
      <SlotContent slot={updatePanel} props={{ isDoctorListOpen: true }} />
      {isClient && !isServiceClient && (
        <SlotContent slot={clientDoctors} props={{ onConnected: openDoctor }} />
      )}
      {offers.length > 0 && (
        <ChoiceCards>
          {offers.map(({ path, title, atStart }, index) => {
            // The filter above lets through only pages with an offer, so both assertions hold. The
            // name hides the offer function of the component. The first of these cards takes the
            // focus only if there are no doctors, since otherwise a doctor's card has it.
            const offer = atStart!.offer!;
            return (
              <ChoiceCard
                key={path}
                title={t(title.key, title.french)}
                hint={t(offer.key, offer.french)}
                autoFocus={doctors.length + index === 0}
                onClick={() => navigate(path)}
              />
            );
          })}
        </ChoiceCards>
      )}
      {doctors.length === 0 && !isServiceClient && (
        <Anchor
          component="button"
          type="button"
          ta="start"
          onClick={() => chooseRole.mutate({ isClient: !isClient })}
        >
          {isClient
            ? t('multiDb.dataHere', 'Garder les données sur cet ordinateur')
            : t('multiDb.dataElsewhere', 'Les données sont sur un autre ordinateur du cabinet')}
        </Anchor>
      )}
      {holdsData(installation) && doctors.length > 0 && (
        <Anchor component="button" type="button" ta="start" onClick={() => connectOthers(true)}>
          {t('otherWorkstations.title', 'Connecter un autre poste')}
        </Anchor>
      )}
      {isConnecting && (
        <SlotContent slot={otherWorkstations} props={{ onClose: () => connectOthers(false) }} />
      )}
      {askedDoctor && asked?.for === 'person' && (
        <PasswordPrompt doctor={askedDoctor} onClose={() => ask(null)} />
      )}
      {askedDoctor && asked?.for === 'server' && (
        <ServerPasswordPrompt
          doctor={askedDoctor}
          address={asked.address}
          onClose={() => ask(null)}
          onConnected={() => openDoctor(askedDoctor.codePrestataire)}
        />
      )}
    </Stack>
  );
}
