/*
 * Leads through an import and decides which stage is on the page. A running import comes first,
 * then the report of the run named in the address, then an interrupted run or the steps for a new
 * one, with the earlier runs below. Within the steps, the loaded export and its review decide
 * between loading, choosing and checking. The stage follows from the answers, so a reload of the
 * page finds its place again.
 */
import { Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { isSourceOfList } from '#shared/imports/lists/person.ts';
import { programNames } from '#shared/imports/programs.ts';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { Section } from '../ui/pages/section.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { Choices, isOfAccount } from './choices.tsx';
import { ImagesSection } from './dbswin/images-section.tsx';
import { ListsSection } from './lists/lists-section.tsx';
import { LoadSection } from './load-section.tsx';
import { LoadedSection } from './loaded-section.tsx';
import { type Completion, runSteps } from './names.ts';
import { ImportReport } from './report.tsx';
import { ReviewSections } from './review-sections.tsx';
import { InterruptedRun, RunsSection } from './runs-section.tsx';

/** Load, choose, check, run, and the runs so far. A completion takes only what an earlier import has left out. */
export function ImportSteps({ completion }: { completion?: Completion }) {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  const [query] = useSearchParams();
  const runs = useAnswer('list-import-runs', {});
  // A second sign of a running import beside the list of runs; either is enough to show the
  // progress.
  const work = useAnswer('get-work', { key: 'import-run' }).data;
  const shown = query.get('run');
  return (
    <Answered by={runs}>
      {(all) => {
        // A list, or the hourly synchronisation, is no reason to take the choices away.
        const isRunning = all.some(({ state, source }) => state === 'running' && !isSourceOfList(source));
        if (work?.state === 'running' || isRunning)
          return (
            <Section title={t('imports.isRunning', 'Import en cours')}>
              <WorkProgress work="import-run" steps={runSteps} />
              <Text c="dimmed">
                {t('imports.runningHint', 'Vous pouvez quitter cette page et travailler entre-temps.')}
              </Text>
            </Section>
          );
        // Checked after the running import, so an address with a run in it shows the progress
        // first and the report once nothing runs.
        if (shown) return <ImportReport id={shown} />;
        // An interrupted run takes the place of the steps, so no new import is offered here while
        // one is in that state.
        const interrupted = all.find(({ state }) => state === 'interrupted');
        return (
          <>
            {interrupted ? <InterruptedRun run={interrupted} /> : <Steps completion={completion} />}
            {doctor && !completion && <ListsSection />}
            {doctor && !completion && <ImagesSection />}
            {all.length > 0 && <RunsSection runs={all} />}
          </>
        );
      }}
    </Answered>
  );
}

/**
 * Load, choose and check. With nothing loaded, a completion passes its source to the load section
 * as the one to be loaded.
 */
function Steps({ completion }: { completion: Completion | undefined }) {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  const loaded = useAnswer('get-import', {});
  // Set when the user goes back from the review to the choices. The loaded import still has its
  // review then, so without this flag the review would come straight back; a new review clears it.
  const [isChanging, setChanging] = useState(false);
  return (
    <Answered by={loaded} empty={<LoadSection only={completion?.source} />}>
      {(found) => {
        // A completion fills gaps of an earlier import, so an export from another program is
        // refused with the name of the right one.
        const isOfAnother = completion && found.source !== completion.source;
        const { review } = found;
        // A stored review counts only if it was made for this account and, in a completion, for
        // the same scope. Otherwise the choices are shown, and the user does not run an import
        // that was checked for something else.
        const isReviewed =
          review &&
          isOfAccount(review.request, doctor) &&
          (!completion || review.request.own.scope === completion.scope);
        return (
          <>
            <LoadedSection loaded={found} />
            {isOfAnother ? (
              <Empty>
                {t(
                  'imports.otherProgram',
                  'Cet export vient d’un autre programme. Choisissez celui de {{program}}.',
                  {
                    program: programNames[completion.source],
                  },
                )}
              </Empty>
            ) : isReviewed && !isChanging ? (
              <ReviewSections review={review} onChange={() => setChanging(true)} />
            ) : (
              <Choices loaded={found} completion={completion} onReviewed={() => setChanging(false)} />
            )}
            <Text c="dimmed" size="sm">
              {t(
                'imports.unconfirmed',
                'La structure de ces exports n’a pas encore été confirmée par un export réel : comparez quelques dossiers après l’import.',
              )}
            </Text>
          </>
        );
      }}
    </Answered>
  );
}
