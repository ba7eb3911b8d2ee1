/*
 * Shows the scanned pages as a grid, each with buttons to move it by one place or to take it out.
 * It holds no state: the order of `pageIds` is the order of the pages, and each button hands a
 * complete new array to `onChange`.
 */
import { Group, Image, Paper, SimpleGrid, Text } from '@mantine/core';
import { IconArrowLeft, IconArrowRight, IconTrash } from '@tabler/icons-react';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { WindowDoctor } from '../data/operations.ts';
import { PreviewButton } from '../files/preview/preview-frame.tsx';
import { pageUrl } from './scanned-pages.ts';

interface Props {
  pageIds: string[];
  onChange(pageIds: string[]): void;
}

/** The scanned pages, which can be reordered and removed. */
export function PageList({ pageIds, onChange }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  return (
    <SimpleGrid cols={3} spacing="sm">
      {pageIds.map((pageId, index) => {
        // The number comes from the place and not from the page, so it changes when pages move.
        // The `key` is the id, which lets React move the image along with its page.
        const name = t('scannerModal.page', 'Page {{number}}', { number: index + 1 });
        // One shorter than `pageIds`, so its length is the index of the last page, which is what
        // disables the second arrow. The ids have to be distinct, as equal ones would drop out
        // together.
        const others = pageIds.filter((each) => each !== pageId);
        // `place` is the index that the page will have afterwards. For b in [a, b, c], `others` is
        // [a, c]: `moveTo(2)` gives [a, c, b] and `moveTo(0)` gives [b, a, c].
        const moveTo = (place: number) =>
          onChange([...others.slice(0, place), pageId, ...others.slice(place)]);
        return (
          <Paper key={pageId} withBorder p="xs" role="group" aria-label={name}>
            <Image
              src={pageUrl(pageId, doctor)}
              alt={name}
              loading="lazy"
              fit="contain"
              style={{ aspectRatio: '210 / 297' }}
            />
            <Group gap={0} wrap="nowrap">
              <Text flex={1}>{name}</Text>
              <PreviewButton
                icon={IconArrowLeft}
                label={t('scannerModal.earlier', 'Avancer la page')}
                disabled={index === 0}
                onClick={() => moveTo(index - 1)}
              />
              <PreviewButton
                icon={IconArrowRight}
                label={t('scannerModal.later', 'Reculer la page')}
                disabled={index === others.length}
                onClick={() => moveTo(index + 1)}
              />
              <PreviewButton
                icon={IconTrash}
                label={t('scannerModal.remove', 'Retirer la page')}
                onClick={() => onChange(others)}
              />
            </Group>
          </Paper>
        );
      })}
    </SimpleGrid>
  );
}
