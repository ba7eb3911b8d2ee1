/*
 * A button opens a popover with a search text, a row of colours and a grid of icons. The chosen
 * icon and colour belong to the caller: they come in as props, and each choice goes out through
 * `onChange` as a pair. Kept here are only whether the popover is open, the typed text and how
 * many icons are shown. The names come from the icon set, which is requested at the first opening,
 * and are filtered by the text once typing pauses.
 */
import {
  ActionIcon,
  Button,
  ColorSwatch,
  Group,
  Popover,
  SimpleGrid,
  Stack,
  Text,
  TextInput,
} from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { type UIEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { findIcons } from '#shared/icon-names.ts';
import { useIconSet } from './icon-set.ts';
import { NamedIcon } from './named-icon.tsx';

/**
 * Also the colour that an icon gets if it is chosen while `color` is null.
 */
export const DEFAULT_ICON_COLOR = '#3b82f6';
// biome-ignore format: a plain list of colours
const labelColorPalette = [
  '#ef4444', '#f97316', '#eab308', '#84cc16', '#10b981', '#06b6d4', DEFAULT_ICON_COLOR, '#8b5cf6', '#ec4899',
  '#64748b', '#000000',
];
/**
 * A search is cut off here and doesn't grow by scrolling, so further matches need a more precise
 * text.
 */
const MOST_MATCHES = 45;
/** Without a search, the icons come in portions, while one scrolls. */
const PORTION = 240;

interface Props {
  value: string | null;
  color: string | null;
  /**
   * Draws the button's border in the error colour.
   */
  isMissing?: boolean;
  /**
   * Both values are passed each time, the unchanged one included. A colour can be chosen before an
   * icon, and then `icon` is null.
   */
  onChange(icon: string | null, color: string | null): void;
}

/** Chooses an icon and its colour. */
export function IconPicker({ value, color, isMissing, onChange }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  // Trimmed before the delay, so a space at the end starts no new search. The grid follows
  // `search`, which lags 200 ms behind the text field.
  const [search] = useDebouncedValue(typed.trim(), 200);
  const [shown, setShown] = useState(PORTION);
  const iconSet = useIconSet(isOpen);
  // Nothing is searched while the popover is closed. Until the set has loaded, `iconSet` is
  // undefined and no names are passed on.
  const found = isOpen ? findIcons(search, iconSet?.keys()).slice(0, search ? MOST_MATCHES : shown) : [];
  const showMore = ({ currentTarget: grid }: UIEvent) => {
    // Counts from the icons now shown, not from the previous limit: several scroll events before
    // the next render all ask for the same 480 after 240, and at the end of the list the limit
    // stops growing.
    if (grid.scrollHeight - grid.scrollTop - grid.clientHeight < 200) setShown(found.length + PORTION);
  };
  const label = t('iconPicker.icon', 'Icône');
  const searchLabel = t('iconPicker.search', 'Rechercher une icône (en anglais)');
  // Each opening starts with one portion again, while the typed text stays.
  const toggle = (opens: boolean) => {
    setOpen(opens);
    setShown(PORTION);
  };
  // The grid has the search as its key, so a new search mounts it anew, scrolled to the top.
  return (
    <Popover
      opened={isOpen}
      onChange={toggle}
      width={340}
      position="bottom-start"
      shadow="md"
      trapFocus
      returnFocus
    >
      <Popover.Target>
        <Button
          variant="default"
          px="sm"
          w="4rem"
          aria-label={label}
          bd={isMissing ? '1px solid var(--mantine-color-error)' : undefined}
          onClick={() => toggle(!isOpen)}
        >
          {value ? <NamedIcon name={value} color={color ?? undefined} /> : <Text c="dimmed">{label}</Text>}
        </Button>
      </Popover.Target>
      <Popover.Dropdown p="sm">
        <Stack gap="sm">
          <TextInput
            aria-label={searchLabel}
            placeholder={searchLabel}
            value={typed}
            onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          />
          <Group gap={0} justify="space-between">
            {labelColorPalette.map((each) => (
              <ColorSwatch
                key={each}
                component="button"
                type="button"
                size={22}
                color={each}
                title={each}
                aria-pressed={each === color}
                style={{ cursor: 'pointer', boxShadow: each === color ? ring : undefined }}
                onClick={() => onChange(value, each)}
              />
            ))}
          </Group>
          <SimpleGrid
            key={search}
            cols={8}
            spacing="xs"
            mah={200}
            p={2}
            style={{ overflowY: 'auto' }}
            onScroll={search ? undefined : showMore}
          >
            {found.map((name) => (
              <ActionIcon
                key={name}
                title={name.slice('Icon'.length)}
                aria-pressed={name === value}
                variant={name === value ? 'outline' : 'subtle'}
                onClick={() => onChange(name, color ?? DEFAULT_ICON_COLOR)}
              >
                <NamedIcon {...{ name }} />
              </ActionIcon>
            ))}
          </SimpleGrid>
          {found.length === 0 && <Text c="dimmed">{t('iconPicker.none', 'Aucune icône trouvée')}</Text>}
          {value && (
            <Button
              variant="subtle"
              color="red"
              onClick={() => {
                onChange(null, null);
                // Choosing an icon or a colour leaves the popover open, so that both can be set in
                // one go; removing the icon closes it.
                setOpen(false);
              }}
            >
              {t('iconPicker.clear', 'Retirer l’icône')}
            </Button>
          )}
        </Stack>
      </Popover.Dropdown>
    </Popover>
  );
}

/**
 * The first shadow lies on top: 2px in the surface colour as a gap, then the 2px of the accent
 * that still show around it.
 */
const ring = '0 0 0 2px var(--surface), 0 0 0 4px var(--accent-text)';
