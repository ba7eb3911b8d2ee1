/*
 * Draws the controls and facts beside a DICOM image. It holds no state of its own: the chosen
 * display state comes in through the props, and each button reports back through a callback, so
 * the parent alone changes the picture. Which parts appear depends on the image, since the display
 * states and the turning buttons are for grey images, and the exposure list and the filter note
 * need data to show.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { IconRotate2, IconRotateClockwise2 } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { groupsOf } from '#shared/group-by.ts';
import type { DecodedImage, DisplayState } from '#shared/imaging/decoded-image.ts';
import { PreviewButton } from '../preview-frame.tsx';
import classes from './dicom.module.css';

interface Props {
  image: DecodedImage;
  /**
   * Undefined for an image without display states.
   */
  state: DisplayState | undefined;
  onState(state: DisplayState): void;
  onTurn(degrees: number): void;
  onFit(): void;
  onFullSize(): void;
}

/** Beside the image: its display states, how it is turned and enlarged, and the exposure. */
export function DicomPanel({ image, state, onState, onTurn, onFit, onFullSize }: Props) {
  const { t } = useTranslation();
  const { grey, exposure, states } = image;
  // A state whose key isn't listed here is shown under the key itself.
  const labels: Record<string, string> = {
    imo: t('dicomViewer.states.imo', 'D’origine'),
    im0: t('dicomViewer.states.im0', 'Actuel'),
    im1: t('dicomViewer.states.im1', 'Version 1'),
    im2: t('dicomViewer.states.im2', 'Version 2'),
  };
  // States that would look the same share one button, which is named after the first of them and
  // selects it. Its tooltip lists them all, such as ".im0 = .im1". Rotation isn't compared, so
  // states that differ only in that share a button too, and the first one's rotation applies. With
  // a single group there is nothing to choose and the buttons are left out.
  const groups = groupsOf(states, ({ lower, upper, gamma, invert, isMirrored }) =>
    [lower, upper, gamma, invert, isMirrored].join(),
  );
  // The first state that names a filter supplies the note, whichever state is chosen.
  const filter = states.find((each) => each.filter)?.filter;
  // The time comes in milliseconds. From one second on it is shown in seconds: 1500 becomes "1.5
  // s", while 850 stays "850 ms". A missing time is caught below before this number is used.
  const seconds = Number(exposure.time) / 1000;
  // Each value is empty when its figure is missing, and the filter then drops the row with its
  // label.
  const rows = [
    [t('dicomViewer.kvp', 'Tension'), exposure.kvp && `${exposure.kvp} kV`],
    [t('dicomViewer.current', 'Courant'), exposure.current && `${exposure.current} mA`],
    [
      t('dicomViewer.exposure', 'Exposition'),
      exposure.time && (seconds >= 1 ? `${seconds.toFixed(1)} s` : `${exposure.time} ms`),
    ],
  ].filter(([, value]) => value);
  return (
    <Stack className={classes.panel} gap="md">
      <Text size="sm" className={classes.note}>
        {t('dicomViewer.notForDiagnosis', 'Aperçu rapide, non destiné au diagnostic.')}
      </Text>
      {grey && groups.length > 1 && (
        <Stack gap="xs">
          <Text size="sm" c="dimmed">
            {t('dicomViewer.state', 'Affichage')}
          </Text>
          <Group gap="xs">
            {groups.map((group) => (
              <Button
                key={group[0]!.key}
                size="compact-sm"
                variant={group.includes(state!) ? 'filled' : 'default'}
                aria-pressed={group.includes(state!)}
                title={group.map(({ key }) => `.${key}`).join(' = ')}
                onClick={() => onState(group[0]!)}
              >
                {labels[group[0]!.key] ?? group[0]!.key}
              </Button>
            ))}
          </Group>
        </Stack>
      )}
      <Group gap="xs">
        {grey && (
          <>
            <PreviewButton
              icon={IconRotate2}
              label={t('dicomViewer.rotateLeft', 'Tourner à gauche')}
              onClick={() => onTurn(-90)}
            />
            <PreviewButton
              icon={IconRotateClockwise2}
              label={t('dicomViewer.rotateRight', 'Tourner à droite')}
              onClick={() => onTurn(90)}
            />
          </>
        )}
        <Button size="compact-sm" variant="default" onClick={onFit}>
          {t('dicomViewer.fit', 'Ajuster')}
        </Button>
        <Button size="compact-sm" variant="default" onClick={onFullSize}>
          1:1
        </Button>
      </Group>
      {rows.length > 0 && (
        <dl className={classes.exposure}>
          {rows.map(([label, value]) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {filter && (
        <Text size="sm" c="dimmed">
          {t(
            'dicomViewer.dbswinFilterNote',
            'DBSWIN affiche cette image avec le filtre « {{filter}} », absent ici.',
            {
              filter,
            },
          )}
        </Text>
      )}
    </Stack>
  );
}
