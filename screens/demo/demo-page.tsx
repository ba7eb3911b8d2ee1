import { Button, Code, Group, Stack, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { Refusal } from '../ui/bridge.ts';
import { confirm } from '../ui/confirm.tsx';
import { type AnswerOf, useAction, useAnswer } from '../ui/data.ts';
import { FormRow } from '../ui/form-row.tsx';
import { PageFrame } from '../ui/page-frame.tsx';
import { wordRefusals } from '../ui/refusals.ts';
import { Section } from '../ui/section.tsx';
import { Answered } from '../ui/states.tsx';
import { text } from '../ui/text.ts';
import { WorkProgress } from '../ui/work-progress.tsx';

wordRefusals({
  not_a_new_installation: text(
    'demo.notNew',
    'Cet ordinateur garde déjà les données d’un médecin. La démonstration ne se mélange pas aux vrais patients.',
  ),
});

/** A practice to try. Where there is none yet, opening the page makes it and leads into it. */
export function DemoPage() {
  const demo = useAnswer('get-demo-practice', {});
  return (
    <PageFrame width="form">
      <Answered by={demo}>{(known) => <Demo {...known} />}</Answered>
    </PageFrame>
  );
}

type Known = AnswerOf<'get-demo-practice'>;

function Demo({ isThere, people }: Known) {
  const [isNew] = useState(!isThere);
  return isNew ? <DemoCreation /> : <DemoSignIns people={people} />;
}

const steps = {
  users: text('demo.users', 'Deux médecins et une secrétaire'),
  patients: text('demo.patients', 'Leurs patients'),
  agenda: text('demo.agenda', 'Leurs rendez-vous'),
  invoices: text('demo.invoices', 'Deux ans de factures'),
};

function DemoCreation() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const open = useAction('open-doctor', { onSuccess: () => navigate('/') });
  const { mutate: create } = useAction('create-demo-practice', {
    onSuccess: (doctor) => open.mutate({ doctor }),
    // Any other failure is shown where the progress was.
    onError: (error) => error instanceof Refusal && error.code === 'cancelled' && navigate('/'),
  });
  useEffect(() => create({}), [create]);
  return (
    <Stack maw="28rem">
      <Text>{t('demo.creating', 'Le cabinet se prépare. Tous ses patients sont inventés.')}</Text>
      <WorkProgress work="demo-practice" steps={steps} />
    </Stack>
  );
}

function DemoSignIns({ people }: Pick<Known, 'people'>) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const remove = useAction('remove-demo-doctors', { onSuccess: () => navigate('/leave') });
  const askAndRemove = async () => {
    const question = {
      title: t('multiDb.removeDemoDoctorsTitle', 'Supprimer le cabinet de démonstration ?'),
      message: t(
        'multiDb.removeDemoDoctorsMessage',
        'Ses médecins, ses patients et ses factures disparaissent, avec tout ce que vous y avez essayé.',
      ),
      yes: t('demo.remove', 'Supprimer'),
    };
    if (await confirm(question)) remove.mutate({});
  };
  return (
    <Stack gap="xl">
      {people && (
        <Section title={t('demo.signIn', 'Mots de passe')}>
          {Object.entries(people).map(([role, { name, password }]) => (
            <FormRow key={role} columns="16rem 1fr">
              <Text>{role === 'secretary' ? `${name}, ${t('demo.secretary', 'secrétaire')}` : name}</Text>
              <Group>
                <Code>{password}</Code>
              </Group>
            </FormRow>
          ))}
        </Section>
      )}
      <Section title={t('demo.end', 'Travailler pour de vrai')}>
        <Text c="dimmed">
          {t(
            'demo.endHint',
            'Supprimez la démonstration quand vous voulez. Vos vrais patients n’y sont pas mêlés.',
          )}
        </Text>
        <Group>
          <Button variant="default" loading={remove.isPending} onClick={askAndRemove}>
            {t('demo.removeAll', 'Supprimer la démonstration')}
          </Button>
        </Group>
      </Section>
    </Stack>
  );
}
