/*
 * Shows a practice's accessibility features in two ways, as checkboxes to edit and as a row of
 * icons to read. Both draw on one table of icons and labels, so a feature looks the same in each.
 * The chosen keys belong to the caller; neither component keeps state.
 */
import { Checkbox, Group, SimpleGrid, Tooltip } from '@mantine/core';
import {
  type TablerIcon as Icon,
  IconBadgeWc,
  IconBus,
  IconDisabled,
  IconDog,
  IconEar,
  IconElevator,
  IconParking,
  IconWheelchair,
} from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { type AccessibilityKey, accessibilityKeys } from '#shared/agenda/practice.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * Typed as a Record over AccessibilityKey, so a key added to the shared type doesn't compile until
 * it has an icon and a label here.
 */
const options: Record<AccessibilityKey, { icon: Icon; label: Text }> = {
  wheelchair: {
    icon: IconWheelchair,
    label: text('accessibility.wheelchair', 'Accessible en fauteuil roulant'),
  },
  elevator: { icon: IconElevator, label: text('accessibility.elevator', 'Ascenseur') },
  parking: { icon: IconParking, label: text('accessibility.parking', 'Parking') },
  disabledParking: {
    icon: IconDisabled,
    label: text('accessibility.disabledParking', 'Place de parking pour handicapés'),
  },
  publicTransport: { icon: IconBus, label: text('accessibility.publicTransport', 'Transports publics') },
  accessibleToilet: {
    icon: IconBadgeWc,
    label: text('accessibility.accessibleToilet', 'Toilettes adaptées'),
  },
  hearingLoop: { icon: IconEar, label: text('accessibility.hearingLoop', 'Boucle auditive') },
  guideDogs: { icon: IconDog, label: text('accessibility.guideDogs', 'Chiens guides admis') },
};

export function PracticeAccessibilityField(props: {
  value: readonly AccessibilityKey[];
  onChange(keys: AccessibilityKey[]): void;
}) {
  const { value, onChange } = props;
  const { t } = useTranslation();
  return (
    <SimpleGrid cols={2} spacing="sm">
      {accessibilityKeys.map((key) => {
        const { icon: Icon, label } = options[key];
        return (
          <Checkbox
            key={key}
            checked={value.includes(key)}
            label={
              <Group gap="xs" wrap="nowrap">
                <Icon size={16} />
                {t(label.key, label.french)}
              </Group>
            }
            onChange={(event) => {
              // Taking the key out before adding it back prevents duplicates and leaves the
              // caller's array untouched. A newly ticked key goes last: ticking parking on
              // [elevator, wheelchair] gives [elevator, wheelchair, parking].
              const others = value.filter((each) => each !== key);
              onChange(event.currentTarget.checked ? [...others, key] : others);
            }}
          />
        );
      })}
    </SimpleGrid>
  );
}

/**
 * Icons follow the order of keys, not the order of the checkboxes.
 */
export function PracticeAccessibilityIcons({ keys }: { keys: readonly AccessibilityKey[] }) {
  const { t } = useTranslation();
  return (
    <Group gap="sm">
      {keys.map((key) => {
        // Renamed with a capital because JSX takes a lowercase tag for an HTML element.
        const { icon: Icon, label } = options[key];
        return (
          <Tooltip key={key} label={t(label.key, label.french)}>
            <Icon size={20} role="img" aria-label={t(label.key, label.french)} />
          </Tooltip>
        );
      })}
    </Group>
  );
}
