/*
 * Shows the invitation page: its tabs, the overall reach, the patient list, the composer and the
 * campaigns. `InvitePatientsView` loads the data and owns the tab and the single running
 * operation; `Invitations` gets the data once there is an answer. From the invitations it builds
 * an index per channel, from that index with marks and filters an audience, and from the
 * audience's destinations the wave. The list and the composer get the same wave, so what is marked
 * in one changes what the other sends. Each step is memoised on its inputs.
 */
import { ActionIcon, Badge, Tabs, Text, Tooltip } from '@mantine/core';
import { IconRefresh } from '@tabler/icons-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import {
  buildInviteAudience,
  countInviteStats,
  type InviteMarks,
  indexInvitesByPatient,
  type LastVisitWindow,
  lastVisitCutoffs,
  pickInviteRecipients,
} from '#shared/invitations/audience.ts';
import { type Channel, isActiveCampaign } from '#shared/invitations/campaigns.ts';
import { shownCount } from '../../data/numbers.ts';
import { useDoctorName } from '../../shell/context.ts';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { InviteCampaignList } from './campaigns.tsx';
import { InviteComposer } from './composer.tsx';
import type { InviteData, InviteScope } from './load.ts';
import { type Operation, useOneAtATime } from './one-at-a-time.ts';
import { InvitePatientList } from './patient-list.tsx';
import { useInvitations } from './use-invitations.ts';
import { useInviteActions } from './use-invite-actions.ts';
import classes from './waves.module.css';

type Tab = 'invite' | 'campaigns';

/** Brings patients to the patient app, wave by wave. */
export function InvitePatientsView(scope: InviteScope) {
  const { t } = useTranslation();
  const { query, change } = useInvitations(scope);
  // One operation for the whole page: the refresh button, list, campaigns and composer all look at
  // `running` and wait while it is set.
  const [running, run] = useOneAtATime();
  // Lives up here because the tab bar is outside `Answered`, while `Invitations` inside needs to
  // read and set it too.
  const [tab, setTab] = useState<Tab>('invite');
  const active = query.data?.campaigns.filter(isActiveCampaign).length ?? 0;
  const refresh = t('invitePatients.refresh', 'Actualiser');
  // The refresh button spins only for a refresh that was asked for here; any other fetch or
  // operation merely disables it.
  return (
    <WorkspacePage
      actions={
        <Tooltip label={refresh}>
          <ActionIcon
            variant="default"
            size="lg"
            aria-label={refresh}
            loading={running === 'refresh'}
            disabled={running !== null || query.isFetching}
            onClick={() => run('refresh', () => query.refetch())}
          >
            <IconRefresh size={16} />
          </ActionIcon>
        </Tooltip>
      }
    >
      <Tabs mb="md" value={tab} onChange={(chosen) => setTab(chosen as Tab)}>
        <Tabs.List aria-label={t('doctorSettings.invitePatients', 'Inviter les patients')}>
          <Tabs.Tab value="invite">{t('inviteWave.invite', 'Inviter')}</Tabs.Tab>
          <Tabs.Tab value="campaigns" rightSection={active > 0 && <Badge size="sm">{active}</Badge>}>
            {t('invitePatients.tabCampaigns', 'Campagnes')}
          </Tabs.Tab>
        </Tabs.List>
      </Tabs>
      <Answered by={query}>
        {(data) => (
          <Invitations
            {...{ scope, data, change, tab, setTab, running, run }}
            // Without the newest invitations, somebody could be invited twice.
            isStale={query.isError}
            reload={() => query.refetch()}
          />
        )}
      </Answered>
    </WorkspacePage>
  );
}

export interface InvitationsProps {
  scope: InviteScope;
  data: InviteData;
  /**
   * The function gets the current data and returns only the fields that change.
   */
  change(changed: (data: InviteData) => Partial<InviteData>): void;
  setTab(tab: Tab): void;
  running: Operation | null;
  run(operation: Operation, work: () => Promise<unknown>): Promise<void>;
  reload(): Promise<unknown>;
}

const nobody: ReadonlySet<string> = new Set();
/**
 * The starting value of both channels, and so one shared object. Replace it with a copy, as `mark`
 * does; changing it in place would alter both channels.
 */
const noMarks: InviteMarks = { skipped: nobody, corrected: nobody, app: false, extra: false };

function Invitations(props: InvitationsProps & { tab: Tab; isStale: boolean }) {
  const { scope, data, tab, running, isStale } = props;
  const { patients, invites, registered, campaigns } = data;
  const [channel, setChannel] = useState<Channel>('email');
  // Kept per channel: a patient set aside for email is not thereby set aside for SMS.
  const [marks, setMarks] = useState({ email: noMarks, sms: noMarks });
  const [only, setOnly] = useState<ReadonlySet<string> | null>(null);
  // Hides the browser's global `window` in this component.
  const [window, setWindow] = useState<LastVisitWindow>('all');
  const [countries, setCountries] = useState<readonly string[]>([]);
  const [limit, setLimit] = useState<number | null>(null);
  // Worked out once when the component mounts. A new object at each drawing would be a changed
  // dependency and rebuild both audiences each time.
  const [cutoffs] = useState(() => lastVisitCutoffs(localDay()));
  // Writes to the channel that is shown and leaves the other's marks as the same object, so only
  // one audience is rebuilt.
  const mark = (changes: Partial<InviteMarks>) =>
    setMarks((before) => ({ ...before, [channel]: { ...before[channel], ...changes } }));
  const actions = useInviteActions({ ...props, channel, setChannel, mark, marks: marks[channel] });

  // Both channels are indexed whichever is shown, since the reach counts over both and the list
  // shows a total for each.
  const indexes = useMemo(() => {
    const of = (each: Channel) => indexInvitesByPatient(invites, each, scope.isPractice);
    return { email: of('email'), sms: of('sms') };
  }, [invites, scope.isPractice]);
  const stats = useMemo(
    () => countInviteStats(patients, registered, Object.values(indexes)),
    [patients, registered, indexes],
  );
  // Made anew at each drawing and called only inside the memos below. Whatever it reads must be in
  // `common` or, for the marks, in the memo's own list; otherwise an audience goes stale.
  const audienceOf = (each: Channel) =>
    buildInviteAudience(
      patients,
      each,
      { index: indexes[each], registered, cutoffs },
      { marks: marks[each], window, countries, only },
    );
  const common = [patients, indexes, registered, cutoffs, window, countries, only];
  // Both hooks run at each drawing, in the same order, as React demands. A change of the email
  // marks rebuilds the email audience and leaves the SMS one alone.
  const audiences = {
    email: useMemo(() => audienceOf('email'), [...common, marks.email]),
    sms: useMemo(() => audienceOf('sms'), [...common, marks.sms]),
  };
  const audience = audiences[channel];
  const { destinations } = audience;
  // The wave without a limit. The composer needs its count even while a limit is set.
  const everybody = useMemo(() => pickInviteRecipients(destinations), [destinations]);
  // The limit is for SMS only. It is remembered during a switch to email but has no effect there.
  const most = channel === 'sms' ? limit : null;
  // Without a limit the wave is the same object as `everybody`, and nothing is picked twice. With
  // a limit of 100 on SMS, the destinations are picked again with 100 as the most.
  const wave = useMemo(
    () => (most === null ? everybody : pickInviteRecipients(destinations, most)),
    [everybody, destinations, most],
  );
  // Returning an empty array from `flatMap` drops a campaign, so only the numbers of those in
  // review remain.
  const inReview = useMemo(
    () => new Set(campaigns.flatMap(({ id, status }) => (status === 'pending_review' ? id : []))),
    [campaigns],
  );
  // Guards sending: the last reading must have worked and have brought all invitations. It must
  // also be known who has the app, unless the channel's `app` mark is set. So with complete
  // invitations but no answer about the app, sending waits for that mark.
  const areInvitesKnown = !isStale && data.hasAllInvites && (data.isRegisteredKnown || marks[channel].app);
  // The list may still show older invitations through `known`, while sending needs the stricter
  // `areInvitesKnown`. `onDoctor` swaps the doctor with the same code in place, so the number of
  // doctors stays the same and the cast to a non-empty list holds.
  return (
    <>
      <Reach stats={stats} data={data} />
      {tab === 'campaigns' && (
        <InviteCampaignList
          campaigns={campaigns}
          isComplete={data.hasAllCampaigns && !isStale}
          isBusy={running !== null}
          onAction={actions.act}
        />
      )}
      {/* Kept while the campaigns are shown, with what was typed. */}
      <div className={classes.split} data-fills-page hidden={tab === 'campaigns'}>
        <InvitePatientList
          {...{ channel, audience, only, setOnly, window, countries, inReview, mark }}
          isPractice={scope.isPractice}
          isBusy={running !== null}
          known={{ invited: areInvitesRead(data), app: data.isRegisteredKnown || registered.size > 0 }}
          index={indexes[channel]}
          marks={marks[channel]}
          totals={{ email: audiences.email.total, sms: audiences.sms.total }}
          wave={wave.ids}
          onChannel={setChannel}
          onWindow={setWindow}
          onCountries={setCountries}
          onSave={actions.saveContact}
        />
        <InviteComposer
          {...{ scope, data, channel, wave, limit, areInvitesKnown, mark, running }}
          everybody={everybody.count}
          newContacts={audience.newContacts}
          extra={marks[channel].extra}
          onLimit={setLimit}
          onDoctor={(doctor) =>
            props.change(({ doctors }) => ({
              doctors: doctors.map((each) =>
                each.code === doctor.code ? doctor : each,
              ) as unknown as InviteData['doctors'],
            }))
          }
          onSend={actions.send}
        />
      </div>
    </>
  );
}

/** Without any invitations, everybody would count as never invited. */
const areInvitesRead = ({ hasAllInvites, invites }: InviteData): boolean =>
  hasAllInvites || invites.length > 0;

/** How many patients have the app, were invited, or never heard of it. */
function Reach({ stats, data }: { stats: ReturnType<typeof countInviteStats>; data: InviteData }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const counted = (count: number) => ({ count, n: shownCount(count) });
  // Hides the bar and the figures when no invitations could be read. The notes about excluded
  // doctors and patients without an account don't depend on it.
  const isKnown = areInvitesRead(data);
  // With zeros throughout, no part of the bar would have a share, so it is hidden.
  const isAnybody = Object.values(stats).some(Boolean);
  // Each part of the bar grows by its count: 20 with the app, 30 invited and 50 never invited
  // share the space as 20 to 30 to 50. The bar is hidden from screen readers, as the line below
  // gives the same figures in words.
  return (
    <div className={classes.reach}>
      <div className={classes.bar} aria-hidden hidden={!isKnown || !isAnybody}>
        {Object.entries(stats).map(([part, count]) => (
          <span key={part} data-part={part} style={{ flexGrow: count }} />
        ))}
      </div>
      <Text hidden={!isKnown}>
        {[
          t('inviteWave.stat_app', {
            ...counted(stats.app),
            defaultValue_one: '{{n}} patient a l’application',
            defaultValue_other: '{{n}} patients ont l’application',
          }),
          t('inviteWave.stat_invited', {
            ...counted(stats.invited),
            defaultValue_one: '{{n}} invité',
            defaultValue_other: '{{n}} invités',
          }),
          t('inviteWave.stat_never', {
            ...counted(stats.never),
            defaultValue_one: '{{n}} jamais invité',
            defaultValue_other: '{{n}} jamais invités',
          }),
        ].join(' · ')}
      </Text>
      {data.excluded.length > 0 && (
        <Text c="dimmed">
          {t('inviteWave.excluded', 'Sans les patients de {{doctors}}', {
            doctors: data.excluded.map(nameOf).join(', '),
          })}
        </Text>
      )}
      {data.withoutAccount > 0 && (
        <Text c="dimmed">
          {t('inviteWave.withoutAccount', {
            ...counted(data.withoutAccount),
            defaultValue_one: '{{n}} patient d’un médecin sans agenda en ligne',
            defaultValue_other: '{{n}} patients de médecins sans agenda en ligne',
          })}
        </Text>
      )}
    </div>
  );
}
