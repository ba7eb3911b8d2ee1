/*
 * Walks the user through a deployed eConnector's setup inside one dialog. The quick check names
 * the step that is due and the dialog draws the matching panel; on "ready" it calls `onReady`
 * instead of offering anything. The panels don't call each other or hand results up: each runs its
 * own back-end actions, and the dialog moves on only when the check's answer names another step.
 * The installation and sign-in panels start their work as soon as they appear, and draw their own
 * failures with a way to retry.
 */
import { Anchor, Button, Group, Stack, Text, TextInput } from '@mantine/core';
import { IconExternalLink } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { EsanteCodeMailboxIssue } from '../../doctors/code-mailbox-issue.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { PageSite } from '../../ui/pages/page-site.tsx';
import { Answered, Failed, Loading } from '../../ui/pages/states.tsx';
import { WorkProgress } from '../../ui/pages/work-progress.tsx';
import { EconnectorSaasP12Form } from './certificates-form.tsx';

/** Leads through whatever the deployed eConnector still needs: certificates, installation, activation, sign-in. */
export function EconnectorSaasDockerModal({ onReady, onClose }: { onReady(): void; onClose(): void }) {
  const { t } = useTranslation();
  // Nothing is kept from an earlier opening. A remembered "ready" would otherwise fire `onReady`
  // before the new check has answered.
  const check = useAnswer('econnector-saas-quick-check', {}, { gcTime: 0, staleTime: 0 });
  const isReady = check.data?.step === 'ready';
  // Depends on `isReady` alone, because callers may pass a new `onReady` at each render. With the
  // function in the list, the effect could run again while the step is still "ready".
  useEffect(() => {
    if (isReady) onReady();
  }, [isReady]);
  return (
    <Dialog
      size="form"
      title={t('econnectorSaasDockerModal.title', 'Préparer l’eConnector')}
      onClose={onClose}
    >
      <Answered by={check}>
        {({ step }) =>
          ({
            certificates: <EconnectorSaasP12Form onCancel={onClose} />,
            runtime: <Installation />,
            activation: <Activation />,
            signIn: <SignIn />,
            ready: <Loading height="4rem" />,
          })[step]
        }
      </Answered>
    </Dialog>
  );
}

/**
 * The keys are the stage names handed to `WorkProgress` for the work "econnector-setup", so they
 * have to match what that work reports.
 */
const stages = {
  check: text('econnectorSaasDockerModal.check', 'Vérification'),
  download: text('econnectorSaasDockerModal.download', 'Téléchargement de l’eConnector'),
  install: text('econnectorSaasDockerModal.install', 'Installation'),
  start: text('econnectorSaasDockerModal.start', 'Démarrage de l’eConnector'),
};

/**
 * Starts the installation on mount and shows its progress for as long as there is no error, which
 * includes the moment before the effect has run. Any failure offers a retry, but only the refusal
 * `docker_not_running` adds the remedies for Docker. Their `onDone` runs the same action again,
 * just as the retry does.
 */
function Installation() {
  // The error is drawn in the panel below, so the action's own handler does nothing with it.
  const { mutate, error } = useAction('econnector-saas-docker-ensure', { onError() {} });
  useEffect(() => mutate({}), [mutate]);
  if (!error) return <WorkProgress work="econnector-setup" steps={stages} />;
  return (
    <Stack gap="md">
      <Failed error={error} retry={() => mutate({})} />
      {error instanceof Refusal && error.code === 'docker_not_running' && (
        <DockerRemedies onDone={() => mutate({})} />
      )}
    </Stack>
  );
}

/**
 * Keyed by the full name of the operation, so that one string chooses both the action to run and
 * the label of its button.
 */
const windowsSteps = {
  'econnector-saas-docker-enable-wsl': text('econnectorSaasDockerModal.enableWsl', 'Activer WSL'),
  'econnector-saas-docker-install-docker': text(
    'econnectorSaasDockerModal.installDocker',
    'Installer Docker',
  ),
  'econnector-saas-docker-start-desktop': text('econnectorSaasDockerModal.startDocker', 'Démarrer Docker'),
};

const DOCKER_DOWNLOAD = 'https://www.docker.com/products/docker-desktop/';
/**
 * Keyed by platform names as Node.js reports them. The type is partial because the host may name
 * another platform, which then gets the general label.
 */
const downloads: Partial<Record<string, ScreenText>> = {
  win32: text('econnectorSaasDockerModal.platform.windowsX64', 'Télécharger Docker pour Windows'),
  darwin: text('econnectorSaasDockerModal.platform.macAppleSilicon', 'Télécharger Docker pour Mac'),
  linux: text('econnectorSaasDockerModal.platform.linux', 'Télécharger Docker pour Linux'),
};
const download = text('econnectorSaasDockerModal.platform.generic', 'Télécharger Docker');

/**
 * Offers the ways out when Docker isn't running: download it, go on without it or, on Windows, let
 * the program repair the next missing part. The download link needs a definite `dockerInstalled:
 * false`, so it stays away while the host's state is still being read.
 */
function DockerRemedies({ onDone }: { onDone(): void }) {
  const { t } = useTranslation();
  const { data: host, refetch } = useAnswer('econnector-saas-docker-prerequisites', {}, { gcTime: 0 });
  // The order matters: WSL first, then Docker, then starting it. With `wslEnabled` true and
  // `dockerInstalled` false, the result is "install-docker". An unread host also gives
  // "enable-wsl", but the repair button stays hidden until `isWindows` is known.
  const missing = !host?.wslEnabled
    ? 'enable-wsl'
    : host.dockerInstalled
      ? 'start-desktop'
      : 'install-docker';
  // `as const` keeps the type to the three operation names, which the lookup in `windowsSteps`
  // relies on.
  const step = `econnector-saas-docker-${missing}` as const;
  // Reads the host again before the installation is retried, so that `missing` can move on to the
  // next part, for example from WSL to Docker.
  const repair = useAction(step, { onSuccess: () => refetch().then(onDone) });
  const goNative = useAction('econnector-saas-native-set', { onSuccess: onDone });
  const { key, french } = (host && downloads[host.platform]) ?? download;
  return (
    <Group justify="end" gap="sm">
      {host?.dockerInstalled === false && (
        <Anchor href={DOCKER_DOWNLOAD} target="_blank" mr="auto">
          {t(key, french)}
        </Anchor>
      )}
      <Button
        variant="default"
        loading={goNative.isPending}
        onClick={() => goNative.mutate({ enabled: true })}
      >
        {t('econnectorSaasDockerModal.goNative', 'Continuer sans Docker')}
      </Button>
      {host?.isWindows && (
        <Button loading={repair.isPending} onClick={() => repair.mutate({})}>
          {t(windowsSteps[step].key, windowsSteps[step].french)}
        </Button>
      )}
    </Group>
  );
}

/**
 * Asking for a code and entering one are independent, so a user who already has a code can type it
 * at once. Asking again leaves the typed code in the field.
 */
function Activation() {
  const { t } = useTranslation();
  const [code, setCode] = useState('');
  const ask = useAction('econnector-saas-native-activation-request', {
    done: t('econnectorSaasDockerModal.codeAsked', 'Le code d’activation est demandé.'),
  });
  const verify = useAction('econnector-saas-native-activation-verify');
  return (
    <Form
      submit={t('econnectorSaasDockerModal.activate', 'Activer')}
      onSubmit={() => verify.mutateAsync({ code })}
      beside={
        <Button variant="default" loading={ask.isPending} onClick={() => ask.mutate({})}>
          {t('econnectorSaasDockerModal.askCode', 'Demander un code')}
        </Button>
      }
    >
      <Text>{t('econnectorSaasDockerModal.nativeActivation', 'L’eConnector attend son activation.')}</Text>
      <TextInput
        required
        autoFocus
        data-autofocus
        label={t('econnectorSaasDockerModal.code', 'Code d’activation')}
        value={code}
        onChange={(event) => setCode(event.currentTarget.value)}
      />
    </Form>
  );
}

/**
 * One name for the opened site, its frame and the mailbox hint. All three have to use the same one
 * to mean the same page.
 */
const SIGN_IN_SITE = 'econnector-sign-in';

/**
 * Signs in with two actions in a chain: `begin` yields the address of the sign-in page, and
 * `finish` is called right after it, before the user has signed in. `finish` therefore runs beside
 * the open page, and its failure replaces that page with the error.
 */
function SignIn() {
  const { t } = useTranslation();
  const finish = useAction('finish-econnector-sign-in', { onError() {} });
  const begin = useAction('begin-econnector-sign-in', { onError() {}, onSuccess: () => finish.mutate({}) });
  // Clears the failure of an earlier `finish` first. It would otherwise keep the error on screen
  // while the new attempt is already under way. Returns nothing, since the effect below would take
  // a returned value for its cleanup.
  const start = () => {
    finish.reset();
    begin.mutate({});
  };
  useEffect(start, []);
  const request = useRequest();
  // The page is open in a browser, beside the program's windows.
  const [isInBrowser, setIsInBrowser] = useState(false);
  // A failure of either half restarts both, because `finish` is only ever called after a
  // successful `begin`.
  const error = begin.error ?? finish.error;
  if (error) return <Failed error={error} retry={start} />;
  if (!begin.data) return <Loading />;
  const { authUrl: address } = begin.data;
  const open = () =>
    request('open-econnector-sign-in', { name: SIGN_IN_SITE, address }).catch((refusal: Error) => {
      // Only this refusal means that the site can't be embedded here, and it switches to a plain
      // link. Any other failure is passed on to the caller of `open`.
      if (!(refusal instanceof Refusal && refusal.code === 'site_needs_window')) throw refusal;
      setIsInBrowser(true);
    });
  return (
    <Stack gap="md">
      <Text>
        {t(
          'esanteAuth.intro',
          'La CNS demande votre connexion eSanté. Dès que vous êtes connecté, la suite reprend toute seule.',
        )}
      </Text>
      {isInBrowser ? (
        <Group justify="end">
          <Button
            component="a"
            href={address}
            target="_blank"
            ref={focus}
            data-autofocus
            rightSection={<IconExternalLink size={16} />}
          >
            {t('esanteAuth.signIn', 'Se connecter à eSanté')}
          </Button>
        </Group>
      ) : (
        <PageSite name={SIGN_IN_SITE} title="eSanté" open={open}>
          <EsanteCodeMailboxIssue site={SIGN_IN_SITE} />
        </PageSite>
      )}
    </Stack>
  );
}

/**
 * Defined outside the component so that the ref stays the same function between renders. React
 * calls a new ref function again after each render, which would pull the focus back to the link.
 * It gets null when the link goes away.
 */
const focus = (link: HTMLAnchorElement | null) => link?.focus();
