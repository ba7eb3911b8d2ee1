/*
 * Draws the filter bar above the patient list: channel, last visit, country (SMS only) and a
 * search field. It holds no filter state: values come in through props, and each change goes back
 * through a callback. The channel, last visit and country handlers first call onOtherList, so that
 * the parent can drop what belonged to the previous list, and only then report the new value.
 * Typing in the search field reports just the text.
 */
import { Button, Menu, Select, TextInput } from '@mantine/core';
import { IconCheck, IconChevronDown, IconSearch } from '@tabler/icons-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { type InviteAudience, type LastVisitWindow, lastVisitWindows } from '#shared/invitations/audience.ts';
import type { Channel } from '#shared/invitations/campaigns.ts';
import { shownCount } from '../../data/numbers.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import classes from './waves.module.css';

/**
 * The filter values with their setters, kept by whoever renders the list. An empty countries array
 * stands for all countries.
 */
export interface PatientFilters {
  channel: Channel;
  /**
   * Shown beside both channel names at once, so the count of the channel that isn't chosen is
   * needed too.
   */
  totals: Record<Channel, number>;
  onChannel(channel: Channel): void;
  window: LastVisitWindow;
  onWindow(window: LastVisitWindow): void;
  countries: readonly string[];
  onCountries(countries: readonly string[]): void;
}

/**
 * Adds what belongs to the list itself: the audience for the counts, and the search text.
 */
interface Props extends PatientFilters {
  audience: InviteAudience;
  typed: string;
  onTyped(text: string): void;
  /** Called when the channel, the last visit or the country is about to change. */
  onOtherList(): void;
}

/** By channel, last visit, country and name. */
export function InvitePatientFilters(props: Props) {
  const { channel, audience, totals, window, typed, onTyped, onOtherList } = props;
  const { t } = useTranslation();
  const search = t('inviteWave.search', 'Chercher un patient');
  return (
    <div className={classes.filters}>
      <SegmentedControl
        aria-label={t('inviteWave.channel', 'Envoyer par')}
        data={(['email', 'sms'] as const).map((value) => {
          const name =
            value === 'email'
              ? t('invitePatients.channelEmail', 'E-mail')
              : t('invitePatients.channelSms', 'SMS');
          return { value, label: `${name} · ${shownCount(totals[value])}` };
        })}
        value={channel}
        onChange={(value) => {
          // A change of channel also clears the search text, which the last visit and country
          // handlers leave alone.
          onTyped('');
          onOtherList();
          props.onChannel(value as Channel);
        }}
      />
      <Select
        w="12rem"
        allowDeselect={false}
        aria-label={t('inviteWave.seen', 'Dernière visite')}
        data={lastVisitWindows.map((each) => {
          // The count picks the singular or plural text: in French, 1 gives "Dernière année" and 3
          // gives "3 dernières années".
          const label =
            each === 'all'
              ? t('invitePatients.lastVisitAny', 'Vus ou non')
              : t('invitePatients.lastVisitWithin', {
                  count: each,
                  defaultValue_one: 'Dernière année',
                  defaultValue_other: '{{count}} dernières années',
                });
          // Select works with string values, so a number of years becomes text here and is turned
          // back in onChange.
          return { value: String(each), label: `${label} (${shownCount(audience.visits[each])})` };
        })}
        value={String(window)}
        onChange={(value) => {
          onOtherList();
          // Undoes the String() above: "all" stays a word, "3" becomes 3. Without the conversion,
          // the parent would get a string where it expects a number.
          props.onWindow(value === 'all' ? 'all' : (Number(value) as LastVisitWindow));
        }}
      />
      {channel === 'sms' && (
        <Countries
          places={audience.places}
          chosen={props.countries}
          onChange={(countries) => {
            onOtherList();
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
        onChange={(event) => onTyped(event.currentTarget.value)}
      />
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
  // Building the formatter is kept to changes of language. French is the fallback locale.
  const names = useMemo(
    () => new Intl.DisplayNames([i18n.language, 'fr'], { type: 'region' }),
    [i18n.language],
  );
  // An empty code is caught before names.of, which throws a RangeError for a malformed region
  // code.
  const nameOf = (code: string) => (code && names.of(code)) || t('inviteWave.unknownCountry', 'Pays inconnu');
  // Sorts a copy, because sort works in place and would reorder the audience's own entries. Larger
  // counts come first and ties go by code: CH 3, FR 9, BE 3 becomes FR, BE, CH.
  const counts = [...places].sort(([one, few], [other, many]) => many - few || (one < other ? -1 : 1));
  const total = counts.reduce((sum, [, count]) => sum + count, 0);
  // Builds one checkable line of the menu. The check icon stays in place with opacity 0 when
  // unchecked, so the labels keep their alignment.
  const item = (label: string, count: number, isChosen: boolean, onClick: () => void) => (
    <Menu.Item
      key={label}
      role="menuitemcheckbox"
      aria-checked={isChosen}
      leftSection={<IconCheck size={14} opacity={isChosen ? 1 : 0} />}
      onClick={onClick}
    >
      {label} ({shownCount(count)})
    </Menu.Item>
  );
  // The menu stays open on a click, so that several countries can be ticked in a row.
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
          // A click toggles the code in a new array. Unticking the last country gives an empty
          // array, which ticks "Tous les pays" again.
          const isChosen = chosen.includes(code);
          return item(nameOf(code), count, isChosen, () =>
            onChange(isChosen ? chosen.filter((each) => each !== code) : [...chosen, code]),
          );
        })}
      </Menu.Dropdown>
    </Menu>
  );
}
