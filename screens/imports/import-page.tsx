import { Anchor, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useSearchParams } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { SettingsPage } from '../ui/layouts.tsx';
import { Section } from '../ui/section.tsx';
import { Answered, Empty } from '../ui/states.tsx';
import { WorkProgress } from '../ui/work-progress.tsx';
import { Choices } from './choices.tsx';
import { ListsSection } from './lists/lists-section.tsx';
import { LoadSection } from './load-section.tsx';
import { LoadedSection } from './loaded-section.tsx';
import { runSteps } from './names.ts';
import { ImportReport } from './report.tsx';
import { ReviewSections } from './review-sections.tsx';
import { InterruptedRun, RunsSection } from './runs-section.tsx';

/** Moves a practice or one doctor in from another program: load, choose, check, run, and the runs so far. */
export function ImportPage() {
  const { t } = useTranslation();
  const { isClient, doctor } = useInstallation();
  return (
    <SettingsPage
      actions={
        !doctor && (
          <Anchor component={Link} to="/">
            {t('isClientPage.back', 'Retour')}
          </Anchor>
        )
      }
    >
      {isClient ? (
        <>
          <Empty>
            {t(
              'imports.onServer',
              'L’import se fait sur le serveur du cabinet : l’ordinateur qui garde les données.',
            )}
          </Empty>
          <ListsSection />
        </>
      ) : (
        <Imports key={doctor} />
      )}
    </SettingsPage>
  );
}

function Imports() {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  const [query] = useSearchParams();
  const runs = useAnswer('list-import-runs', {});
  const work = useAnswer('get-work', { key: 'import-run' }).data;
  const shown = query.get('run');
  return (
    <Answered by={runs}>
      {(all) => {
        if (work?.state === 'running' || all.some(({ state }) => state === 'running'))
          return (
            <Section title={t('imports.isRunning', 'Import en cours')}>
              <WorkProgress work="import-run" steps={runSteps} />
              <Text c="dimmed">
                {t('imports.runningHint', 'Vous pouvez quitter cette page et travailler entre-temps.')}
              </Text>
            </Section>
          );
        if (shown) return <ImportReport id={shown} />;
        const interrupted = all.find(({ state }) => state === 'interrupted');
        return (
          <>
            {interrupted ? <InterruptedRun run={interrupted} /> : <Steps />}
            {doctor && <ListsSection />}
            {all.length > 0 && <RunsSection runs={all} />}
          </>
        );
      }}
    </Answered>
  );
}

function Steps() {
  const { t } = useTranslation();
  const loaded = useAnswer('get-import', {});
  const [isChanging, setChanging] = useState(false);
  return (
    <Answered by={loaded} empty={<LoadSection />}>
      {(found) => (
        <>
          <LoadedSection loaded={found} />
          {found.review && !isChanging ? (
            <ReviewSections loaded={found} review={found.review} onChange={() => setChanging(true)} />
          ) : (
            <Choices loaded={found} onReviewed={() => setChanging(false)} />
          )}
          <Text c="dimmed" size="sm">
            {t(
              'imports.unconfirmed',
              'La structure de ces exports n’a pas encore été confirmée par un export réel : comparez quelques dossiers après l’import.',
            )}
          </Text>
        </>
      )}
    </Answered>
  );
}
