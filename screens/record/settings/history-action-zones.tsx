/*
 * Sorts the history actions into three zones: in the menu, as icons, and hidden. The configuration
 * belongs to the caller; each move or colour change builds a new one and hands it to onChange, and
 * the zones are worked out again from what comes back. Just the drag in progress is local state:
 * the key being dragged and the spot it would land on. Arrow buttons, the zone switch and a drop
 * all end in the same move function. The row is also usable alone, without a zone.
 */
import { ActionIcon, Badge, Group, SimpleGrid, Text, Title, Tooltip } from '@mantine/core';
import { IconArrowDown, IconArrowUp, IconBolt, IconEyeOff, IconMenu2 } from '@tabler/icons-react';
import { type ComponentProps, type DragEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type ActionZone,
  moveHistoryAction,
  withIconColor,
} from '#shared/records/layout/history-action-changes.ts';
import {
  type HistoryActionsConfig,
  historyActionKeys,
  iconActions,
} from '#shared/records/layout/history-actions.ts';
import { text } from '../../data/text.ts';
import type { HistoryAction } from '../extension-points.ts';
import { ColorPicker, Tool } from '../layout/tools.tsx';
import classes from './history-action-zones.module.css';

/**
 * A controlled pair: onChange receives the whole new configuration, and the change becomes visible
 * when the caller passes it back as config.
 */
export interface ActionsProps {
  actions: readonly HistoryAction[];
  config: HistoryActionsConfig;
  onChange(config: HistoryActionsConfig): void;
}

const zones = [
  {
    zone: 'menu',
    Icon: IconMenu2,
    label: text('patientLayoutBuilder.historyActions.mode.menu', 'Dans le menu'),
  },
  {
    zone: 'icon',
    Icon: IconBolt,
    label: text('patientLayoutBuilder.historyActions.mode.icons', 'En icônes'),
  },
  {
    zone: 'off',
    Icon: IconEyeOff,
    label: text('patientLayoutBuilder.historyActions.mode.hidden', 'Masquées'),
  },
] as const;

/** In the catalogue, where letters come before forty forms that few need. */
const placeOf = ({ key }: HistoryAction): number =>
  historyActionKeys.indexOf(key) + 1 || historyActionKeys.length + 1;

/** The three groups of actions. A row changes its place by its buttons or by drag and drop. */
export function ActionZones({ actions, config, onChange }: ActionsProps) {
  const { t } = useTranslation();
  // Key of the row being dragged. It is unset when no drag began here.
  const [dragged, setDragged] = useState<string>();
  // The spot under the pointer. Without a before key it means the end of the zone, and the area
  // below the rows is marked.
  const [target, setTarget] = useState<{ zone: ActionZone; before?: string }>();
  // Follows the order of the configuration. A key without a registered action is skipped, because
  // the empty array adds nothing to the flattened result.
  const listed = (keys: string[]) =>
    keys.flatMap((key) => actions.find((action) => action.key === key) ?? []);
  const [menu, icon] = [listed(config.showInMenu), listed(iconActions(config))];
  // Whatever is in neither list counts as hidden, so an action that the configuration doesn't
  // mention still appears here. Hidden actions have no order of their own and are sorted by the
  // catalogue; indexOf + 1 is 0 for an unknown key, which places it after all known ones.
  const rows = {
    menu,
    icon,
    off: actions
      .filter((action) => !menu.includes(action) && !icon.includes(action))
      .toSorted((one, other) => placeOf(one) - placeOf(other)),
  };
  // Places the action in front of the before key, or at the end without one. An arrow down passes
  // the key two rows further: in A, B, C, D, moving B puts it before D, giving A, C, B, D. For C
  // there is no such row, so it goes to the end.
  const move = (key: string, zone: ActionZone, before?: string) =>
    onChange(moveHistoryAction(config, key, zone, before));

  // Works out the landing spot from the half of the row under the pointer. For row 1 with top 100
  // and height 40, a pointer at 110 means before row 1 and one at 130 before row 2. Past the last
  // row there is no key, which means the end. The section passes the row count as index, so its
  // empty space gives the end as well.
  function dragOver(event: DragEvent, zone: ActionZone, index: number) {
    // Ignores drags of files or text from elsewhere. Without preventDefault the browser doesn't
    // accept them as a drop here.
    if (!dragged) return;
    event.preventDefault();
    // The row lies inside the section, whose own handler would otherwise run next and replace the
    // spot with the end of the zone.
    event.stopPropagation();
    const { top, height } = event.currentTarget.getBoundingClientRect();
    setTarget({ zone, before: rows[zone][event.clientY > top + height / 2 ? index + 1 : index]?.key });
  }
  // Also runs on dragend, so a drag that is cancelled or released outside the zones leaves no
  // marks.
  function endDrag() {
    setDragged(undefined);
    setTarget(undefined);
  }
  // Moves before it clears the state, since both the key and the spot are read from there.
  function drop() {
    if (dragged && target) move(dragged, target.zone, target.before);
    endDrag();
  }

  return (
    <SimpleGrid cols={{ base: 1, md: 3 }}>
      {zones.map(({ zone, Icon, label }) => (
        <section
          key={zone}
          aria-label={t(label.key, label.french)}
          className={classes.zone}
          data-target={target?.zone === zone}
          onDragOver={(event) => dragOver(event, zone, rows[zone].length)}
          onDrop={drop}
        >
          <Group gap="sm" p="sm">
            <Icon size={16} />
            <Title order={2}>{t(label.key, label.french)}</Title>
            <Badge color="gray">{rows[zone].length}</Badge>
          </Group>
          {rows[zone].map((action, index, all) => (
            <ActionRow
              key={action.key}
              action={action}
              color={config.iconColors?.[action.key]}
              place={zone === 'off' ? undefined : { index, count: all.length }}
              onColor={(color) => onChange(withIconColor(config, action.key, color))}
              onMove={(step) => move(action.key, zone, all[step < 0 ? index - 1 : index + 2]?.key)}
              draggable
              data-dragged={dragged === action.key}
              data-marked={target?.zone === zone && target.before === action.key}
              onDragStart={({ dataTransfer }) => {
                dataTransfer.setData('text/plain', action.key);
                dataTransfer.effectAllowed = 'move';
                // The drop handler takes the key from this state, not from the data transfer.
                setDragged(action.key);
              }}
              onDragOver={(event) => dragOver(event, zone, index)}
              onDragEnd={endDrag}
            >
              <ZoneSwitch zone={zone} onChange={(chosen) => move(action.key, chosen)} />
            </ActionRow>
          ))}
          <Text
            className={classes.end}
            data-marked={target?.zone === zone && !target.before}
            c="dimmed"
            ta="center"
          >
            {rows[zone].length === 0 &&
              (target?.zone === zone
                ? t('patientLayoutBuilder.historyActions.dropHere', 'Déposer ici')
                : '—')}
          </Text>
        </section>
      ))}
    </SimpleGrid>
  );
}

/**
 * Takes the props of an article as well, so the zones can attach their drag handlers and data
 * attributes to the row.
 */
interface RowProps extends ComponentProps<'article'> {
  action: HistoryAction;
  color: string | undefined;
  /** Its place among the shown rows; absent for a hidden one, which has neither order nor colour. */
  place?: { index: number; count: number };
  onColor(color: string | undefined): void;
  /**
   * -1 moves the row up and 1 down. What the neighbour is, the caller decides.
   */
  onMove(step: -1 | 1): void;
}

/**
 * Without a place the row is dimmed and has neither arrows nor colour picker. The remaining props
 * are spread first, so the label and class set here win over any passed in. The children, such as
 * a switch, stand at the right end.
 */
export function ActionRow({ action, color, place, onColor, onMove, children, ...row }: RowProps) {
  const { t } = useTranslation();
  const label = t(action.label.key, action.label.french);
  return (
    <article {...row} aria-label={label} className={classes.row}>
      <action.icon size={16} color={color} />
      <Text className={classes.label} lineClamp={2} c={place ? undefined : 'dimmed'}>
        {label}
      </Text>
      <Group gap={0} ml="auto" wrap="nowrap">
        {place && (
          <Group gap={0} mr="sm" wrap="nowrap">
            <ColorPicker
              label={t('patientLayoutBuilder.historyActions.iconColor', 'Couleur de l’icône')}
              value={color}
              onChange={onColor}
            />
            <Tool
              icon={IconArrowUp}
              label={t('patientLayoutBuilder.blocks.moveUp', 'Monter')}
              disabled={place.index === 0}
              onClick={() => onMove(-1)}
            />
            <Tool
              icon={IconArrowDown}
              label={t('patientLayoutBuilder.blocks.moveDown', 'Descendre')}
              disabled={place.index === place.count - 1}
              onClick={() => onMove(1)}
            />
          </Group>
        )}
        {children}
      </Group>
    </article>
  );
}

/** A second click on "hidden" shows the action as an icon. */
function ZoneSwitch({ zone, onChange }: { zone: ActionZone; onChange(zone: ActionZone): void }) {
  const { t } = useTranslation();
  // The first button names what a click would do for a hidden action, and the state it leads to
  // for a shown one.
  const hide =
    zone === 'off'
      ? t('patientLayoutBuilder.historyActions.mode.revealAsIcon', 'Afficher en icône')
      : t('patientLayoutBuilder.historyActions.mode.off', 'Masquée');
  const segments = [
    ['off', IconEyeOff, hide],
    ['menu', IconMenu2, t('patientLayoutBuilder.historyActions.mode.menu', 'Dans le menu')],
    ['icon', IconBolt, t('patientLayoutBuilder.historyActions.mode.icon', 'En icône')],
  ] as const;
  // A click on another zone moves the action there. A click on the current zone does nothing for
  // menu and icon, but turns a hidden action into an icon.
  const choose = (chosen: ActionZone) => {
    if (chosen !== zone) onChange(chosen);
    else if (zone === 'off') onChange('icon');
  };
  return (
    <ActionIcon.Group>
      {segments.map(([value, Icon, label]) => (
        <Tooltip key={value} label={label} openDelay={300}>
          <ActionIcon
            size="1.5rem"
            variant={value === zone ? 'filled' : 'default'}
            color="petrol"
            aria-label={label}
            aria-pressed={value === zone}
            onClick={() => choose(value)}
          >
            <Icon size={14} />
          </ActionIcon>
        </Tooltip>
      ))}
    </ActionIcon.Group>
  );
}
