import { Button, Menu, SegmentedControl, Select, Switch, Tabs, TextInput } from '@mantine/core';
import { IconCheck, IconChevronDown, IconSearch } from '@tabler/icons-react';
import { useVirtualizer } from '@tanstack/react-virtual';
import { useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type InviteAudience,
  type InviteIndex,
  type InviteMarks,
  type LastVisitWindow,
  lastVisitWindows,
} from '#shared/invitations/audience.ts';
import type { Channel } from '#shared/invitations/campaigns.ts';
import type { InvitePatient } from '#shared/invitations/people.ts';
import { foldName } from '#shared/patients/names.ts';
import { type View, views, written } from './invite-texts.ts';
import { InvitePatientRow } from './patient-row.tsx';
import classes from './waves.module.css';

export interface PatientListProps {
  channel: Channel;
  audience: InviteAudience;
  index: InviteIndex;
  marks: InviteMarks;
  mark(changes: Partial<InviteMarks>): void;
  /** The campaigns that wait for their review. */
  inReview: ReadonlySet<number>;
  /** Who receives the next wave. */
  wave: ReadonlySet<string>;
  isPractice: boolean;
  isBusy: boolean;
  /** Returns whether the contact was saved. */
  onSave(patient: InvitePatient, value: string): Promise<boolean>;
}

interface Props extends PatientListProps {
  totals: Record<Channel, number>;
  /** A list that couldn't be read isn't offered: it would look empty. */
  known: Record<'invited' | 'app', boolean>;
  onChannel(channel: Channel): void;
  window: LastVisitWindow;
  onWindow(window: LastVisitWindow): void;
  countries: readonly string[];
  onCountries(countries: readonly string[]): void;
  only: ReadonlySet<string> | null;
  setOnly(only: ReadonlySet<string> | null): void;
}

/** The patients of a channel, by what can be done for them. Only the rows in sight are drawn. */
export function InvitePatientList(props: Props) {
  const { channel, audience, marks, mark, only, setOnly, isBusy, window, totals, known } = props;
  const { t } = useTranslation();
  const [chosen, setChosen] = useState<View | null>(null);
  const [typed, setTyped] = useState('');
  const words = foldName(useDeferredValue(typed)).split(' ').filter(Boolean).join(' ');

  const { lists } = audience;
  const isOffered = (view: View) =>
    lists[view].length > 0 || { fix: false, receive: true, skipped: false, ...known }[view];
  const view = chosen && isOffered(chosen) ? chosen : lists.fix.length ? 'fix' : 'receive';
  const all = lists[view];
  const shown = useMemo(
    () => (words ? all.filter(({ search }) => words.split(' ').every((word) => search.includes(word))) : all),
    [all, words],
  );
  const counted = (count: number) => ({ count, n: written(count) });
  const skip = (patients: readonly InvitePatient[], isSkipped: boolean) => {
    const skipped = new Set(marks.skipped);
    for (const { id } of patients) skipped[isSkipped ? 'add' : 'delete'](id);
    mark({ skipped });
  };
  const search = t('inviteWave.search', 'Chercher un patient');
  const canSkip = (view === 'fix' || view === 'receive' || view === 'skipped') && shown.length > 0;
  return (
    <section className={classes.patients}>
      <div className={classes.filters}>
        <SegmentedControl
          aria-label={t('inviteWave.channel', 'Envoyer par')}
          data={(['email', 'sms'] as const).map((value) => {
            const name =
              value === 'email'
                ? t('invitePatients.channelEmail', 'E-mail')
                : t('invitePatients.channelSms', 'SMS');
            return { value, label: `${name} · ${written(totals[value])}` };
          })}
          value={channel}
          onChange={(value) => {
            setTyped('');
            setChosen(null);
            props.onChannel(value as Channel);
          }}
        />
        <Select
          w="12rem"
          allowDeselect={false}
          aria-label={t('inviteWave.seen', 'Dernière visite')}
          data={lastVisitWindows.map((each) => {
            const label =
              each === 'all'
                ? t('invitePatients.lastVisitAny', 'Vus ou non')
                : t('invitePatients.lastVisitWithin', {
                    count: each,
                    defaultValue_one: 'Dernière année',
                    defaultValue_other: '{{count}} dernières années',
                  });
            return { value: String(each), label: `${label} (${written(audience.visits[each])})` };
          })}
          value={String(window)}
          onChange={(value) => {
            setChosen(null);
            props.onWindow(value === 'all' ? 'all' : (Number(value) as LastVisitWindow));
          }}
        />
        {channel === 'sms' && (
          <Countries
            places={audience.places}
            chosen={props.countries}
            onChange={(countries) => {
              setChosen(null);
              props.onCountries(countries);
            }}
          />
        )}
        <TextInput
          flex={1}
          miw="10rem"
          type="search"
          aria-label={search}
          placeholder={search}
          leftSection={<IconSearch size={16} />}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
      </div>
      <Tabs value={view} onChange={(value) => setChosen(value as View)}>
        <Tabs.List>
          {(Object.keys(views) as View[]).filter(isOffered).map((each) => (
            <Tabs.Tab key={each} value={each}>
              {t(views[each].key, views[each].french)} <b>{written(lists[each].length)}</b>
            </Tabs.Tab>
          ))}
        </Tabs.List>
      </Tabs>
      <div className={classes.actions}>
        {canSkip && (
          <Button
            size="compact-sm"
            variant="default"
            disabled={isBusy}
            onClick={() => skip(shown, view !== 'skipped')}
          >
            {view === 'skipped'
              ? t('inviteWave.addBackAll', 'Tous les reprendre')
              : t('inviteWave.skipAll', 'Tous les mettre de côté')}
          </Button>
        )}
        {only && (
          <Button size="compact-sm" variant="light" onClick={() => setOnly(null)}>
            {t('inviteWave.only', {
              ...counted(only.size),
              defaultValue_one: 'Seulement {{n}} patient',
              defaultValue_other: 'Seulement {{n}} patients',
            })}
            {' ×'}
          </Button>
        )}
        {words && shown.length > 0 && (
          <Button
            size="compact-sm"
            variant="default"
            onClick={() => {
              setOnly(new Set(shown.map(({ id }) => id)));
              setTyped('');
            }}
          >
            {t('inviteWave.onlySend', {
              ...counted(shown.length),
              defaultValue_one: 'N’inviter que ce patient',
              defaultValue_other: 'N’inviter que ces {{n}} patients',
            })}
          </Button>
        )}
        {view === 'app' && (
          <Switch
            label={t('inviteWave.inviteApp', 'Les inviter quand même')}
            checked={marks.app}
            onChange={(event) => mark({ app: event.currentTarget.checked })}
          />
        )}
      </div>
      <Rows {...props} view={view} rows={shown} list={`${channel} ${view} ${words}`} onSkip={skip} />
    </section>
  );
}

function Rows({
  view,
  rows,
  list,
  onSkip,
  ...props
}: PatientListProps & {
  view: View;
  rows: readonly InvitePatient[];
  /** Identifies the list: it scrolls to its top when this changes. */
  list: string;
  onSkip(patients: readonly InvitePatient[], isSkipped: boolean): void;
}) {
  const { t } = useTranslation();
  const { channel } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const shown = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => (view === 'fix' ? 60 : 38),
    getItemKey: (at) => keyOf(rows[at]!),
    overscan: 6,
  });
  // A row whose contact was corrected elsewhere is drawn afresh.
  const keyOf = (patient: InvitePatient) =>
    `${channel} ${view} ${patient.id} ${channel === 'email' ? patient.email : patient.phone}`;
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: 0 });
  }, [list]);
  const items = shown.getVirtualItems();
  const isHistory = view === 'invited' || view === 'app';
  return (
    <div ref={scroller} className={classes.rows}>
      <table
        className={classes.table}
        aria-label={t('practicePatients.title', 'Patients')}
        aria-rowcount={rows.length + 1}
      >
        <thead>
          <tr aria-rowindex={1}>
            <th scope="col">{t('invitePatients.name', 'Nom')}</th>
            {!isHistory && (
              <th scope="col" className={classes.visit}>
                {t('invitePatients.lastVisit', 'Vu le')} ↓
              </th>
            )}
            <th scope="col">
              {channel === 'email'
                ? t('invitePatients.email', 'Adresse e-mail')
                : t('invitePatients.phone', 'Téléphone')}
            </th>
            {isHistory ? (
              <th scope="col">{t('invitePatients.status', 'Statut')}</th>
            ) : (
              <td className={classes.tools} />
            )}
          </tr>
        </thead>
        <tbody>
          <tr aria-hidden style={{ height: items[0]?.start ?? 0 }} />
          {items.map(({ index: at, key }) => (
            <InvitePatientRow
              key={key}
              {...props}
              view={view}
              patient={rows[at]!}
              at={at}
              ref={shown.measureElement}
              onSkip={(isSkipped) => onSkip([rows[at]!], isSkipped)}
            />
          ))}
          <tr aria-hidden style={{ height: shown.getTotalSize() - (items.at(-1)?.end ?? 0) }} />
          {rows.length === 0 && (
            <tr>
              <td colSpan={4} className={classes.none}>
                {t('inviteWave.noPatients', 'Personne ici.')}
              </td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

function Countries(props: {
  places: InviteAudience['places'];
  chosen: readonly string[];
  onChange(countries: readonly string[]): void;
}) {
  const { places, chosen, onChange } = props;
  const { t, i18n } = useTranslation();
  const everywhere = t('inviteWave.allCountries', 'Tous les pays');
  const names = useMemo(
    () => new Intl.DisplayNames([i18n.language, 'fr'], { type: 'region' }),
    [i18n.language],
  );
  const nameOf = (code: string) => (code && names.of(code)) || t('inviteWave.unknownCountry', 'Pays inconnu');
  const counts = [...places].sort(([one, few], [other, many]) => many - few || (one < other ? -1 : 1));
  const total = counts.reduce((sum, [, count]) => sum + count, 0);
  const item = (label: string, count: number, isChosen: boolean, onClick: () => void) => (
    <Menu.Item
      key={label}
      role="menuitemcheckbox"
      aria-checked={isChosen}
      leftSection={<IconCheck size={14} opacity={isChosen ? 1 : 0} />}
      onClick={onClick}
    >
      {label} ({written(count)})
    </Menu.Item>
  );
  return (
    <Menu closeOnItemClick={false} position="bottom-start">
      <Menu.Target>
        <Button
          variant="default"
          maw="14rem"
          rightSection={<IconChevronDown size={14} />}
          title={t('inviteWave.country', 'Pays du numéro')}
        >
          {chosen.length ? chosen.map(nameOf).join(', ') : everywhere}
        </Button>
      </Menu.Target>
      <Menu.Dropdown mah="20rem" className={classes.countries}>
        {item(everywhere, total, chosen.length === 0, () => onChange([]))}
        {counts.map(([code, count]) => {
          const isChosen = chosen.includes(code);
          return item(nameOf(code), count, isChosen, () =>
            onChange(isChosen ? chosen.filter((each) => each !== code) : [...chosen, code]),
          );
        })}
      </Menu.Dropdown>
    </Menu>
  );
}
