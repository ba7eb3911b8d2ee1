/*
 * Creates a demo practice as soon as the page mounts, shows the progress, and then opens the
 * created doctor. Two actions are chained: the result of the creation is the input of the opening.
 * A cancelled creation or a failed opening leads back to the start, while another creation error
 * stays on the page with a retry. The passwords appear below as soon as they can be read.
 */
import { Anchor, Stack, Text, Title } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, Navigate, useNavigate } from 'react-router';
import { Refusal } from '../data/bridge.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { useExtensions } from '../shell/extensions.tsx';
import { Failed } from '../ui/pages/states.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { DemoPasswords } from './demo-passwords.tsx';

/**
 * Creates the demo practice and opens it. It replaces its history entry, so that going back doesn't create another.
 */
export function NewDemoPage() {
  const { isDemo, doctor } = useInstallation();
  // Remembers the value from the first render. If isDemo turns true while the creation runs, the
  // progress stays on screen; an open doctor, by contrast, redirects at once.
  const [wasThere] = useState(isDemo);
  return wasThere || doctor ? <Navigate to="/" replace /> : <DemoCreation />;
}

/**
 * A component of its own, so that its effect starts a creation only when the guard above let it
 * mount.
 */
function DemoCreation() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // Turns the registered steps into a lookup from step to label, which the progress display takes.
  // Should two entries share a step, the later label wins.
  const steps = Object.fromEntries(useExtensions(demoSteps).map(({ step, label }) => [step, label]));
  const leave = () => navigate('/', { replace: true });
  const { data: people } = useAnswer('get-demo-people', {});
  // Leaves only on an error. After a success nothing is done here, since the doctor then present
  // in the installation triggers the redirect.
  const open = useAction('open-doctor', { onSettled: (_, error) => error && leave() });
  const { mutate: create, error } = useAction('create-demo-practice', {
    onSuccess: (doctor) => open.mutate({ doctor }),
    onError: (error) => isCancelled(error) && leave(),
  });
  // Starts the work on mount. `create` is the mutate function, which keeps its identity between
  // renders, so a new render doesn't start a second creation.
  useEffect(() => create({}), [create]);
  return (
    <Stack gap="lg">
      <Title order={1}>{t('pages.demo', 'Cabinet de démonstration')}</Title>
      {error && !isCancelled(error) ? (
        <>
          <Failed error={error} retry={() => create({})} />
          <Anchor component={Link} to="/" replace>
            {t('isClientPage.back', 'Retour')}
          </Anchor>
        </>
      ) : (
        <>
          <Text>{t('demo.creating', 'Le cabinet se prépare. Tous ses patients sont inventés.')}</Text>
          <Stack mih="5rem">
            <WorkProgress work="demo-practice" steps={steps} />
          </Stack>
        </>
      )}
      {people && (
        <Stack gap="sm">
          <Text c="dimmed">
            {t('demo.findAgain', 'Vous retrouverez ces mots de passe sous « Démonstration ».')}
          </Text>
          <DemoPasswords people={people} />
        </Stack>
      )}
    </Stack>
  );
}

/**
 * A cancellation arrives as an error, but it is the user's wish and must not be shown as a
 * failure.
 */
const isCancelled = (error: Error) => error instanceof Refusal && error.code === 'cancelled';
