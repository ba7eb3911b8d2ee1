/*
 * Shows the current help article one step at a time: a picture with numbered arrows, the labels
 * that belong to them, and buttons to move between steps. The article and the step live in the
 * shared help store, so the buttons only write there and the view follows from the new state. The
 * arrows come from a JSON file, by language and picture name, and are drawn over the image. Only a
 * failure to load the picture is kept locally.
 */
import { Anchor, Breadcrumbs, Button, Group, Stack, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSlice } from '../data/observable.ts';
import { Empty, Failed } from '../ui/pages/states.tsx';
import arrowPlaces from './articles/arrows.json';
import { findHelpSection, findHelpSubsection } from './documents.ts';
import classes from './help.module.css';
import { help } from './help.ts';
import { HelpText } from './help-text.tsx';
import { helpPictures } from './pictures.ts';

/**
 * The same size serves the image and the viewBox of the arrows, so the coordinates in the JSON
 * file are in units of this size, however large the picture is drawn.
 */
const { width, height, fileOf } = helpPictures;

/** One article, step by step. */
export function HelpArticle() {
  const { t } = useTranslation();
  const current = useSlice(help, (state) => state.current);
  const section = current && findHelpSection(current.sectionSlug);
  const article = current && findHelpSubsection(current.sectionSlug, current.subsectionSlug);
  // This covers both no choice yet and slugs that match no article.
  if (!section || !article) return <Empty>{t('help.pickArticle', 'Choisissez un article à gauche')}</Empty>;

  const { steps, lead } = article;
  const title = t(article.title.key, article.title.french);
  const last = steps.length - 1;
  // Keeps a step index from the store within the article. With 3 steps, an index of 5 becomes 2
  // and one of -1 becomes 0. The assertion on the next line relies on this and on an article
  // having at least one step.
  const index = Math.max(0, Math.min(current.stepIndex, last));
  const step = steps[index]!;
  return (
    <Stack gap="md">
      <Breadcrumbs separator="›" styles={{ breadcrumb: { lineHeight: 'inherit' } }}>
        <Anchor component="button" type="button" onClick={() => help.goIndex('all')}>
          {t('help.allSections', 'Toute l’aide')}
        </Anchor>
        <Text c="dimmed">{t(section.title.key, section.title.french)}</Text>
        <Text fw={600}>{title}</Text>
      </Breadcrumbs>
      {index === 0 && lead && (
        <Text component="div">
          <HelpText text={lead} />
        </Text>
      )}
      <Picture
        key={`${section.slug}/${article.slug}/${index}`}
        name={`${section.slug}/${article.slug}/${index + 1}`}
        alt={`${title} — ${index + 1}`}
        onNext={index < last ? () => help.setStep(index + 1) : undefined}
      />
      <ol className={classes.labels}>
        {step.arrows.map(({ label }) => (
          <li key={label.key}>
            <HelpText text={label} />
          </li>
        ))}
      </ol>
      <Group justify="space-between" wrap="nowrap">
        <Button variant="default" disabled={index === 0} onClick={() => help.setStep(index - 1)}>
          {t('help.prevStep', 'Étape précédente')}
        </Button>
        <Group gap="xs">
          <Text>
            <b>{index + 1}</b> / {steps.length}
          </Text>
          {steps.map((_, at) => (
            <button
              key={at}
              type="button"
              className={classes.dot}
              aria-label={t('help.step', 'Étape {{number}}', { number: at + 1 })}
              aria-current={at === index ? 'step' : undefined}
              onClick={() => help.setStep(at)}
            />
          ))}
        </Group>
        <Button variant="default" disabled={index === last} onClick={() => help.setStep(index + 1)}>
          {t('help.nextStep', 'Étape suivante')}
        </Button>
      </Group>
    </Stack>
  );
}

interface PictureProps {
  /**
   * Section, article and step, the step counted from 1: "invoice/new-invoice/1" is the first
   * picture of that article. It finds both the image file and the arrows.
   */
  name: string;
  alt: string;
  /** None on the last step. */
  onNext?(): void;
}

/**
 * The caller gives each step its own key, so a new step mounts a new picture and an error of the
 * step before doesn't carry over. The whole picture is a button that leads to the next step, and
 * it is disabled on the last one.
 */
function Picture({ name, alt, onNext }: PictureProps) {
  const { i18n } = useTranslation();
  const [error, setError] = useState<Error>();
  // Each arrow is four numbers, the start and then the tip. The numbered circle sits at the start,
  // and the numbers follow the order of the array. A language or a picture without an entry gives
  // a picture without arrows.
  const arrows = (arrowPlaces as Record<string, Record<string, number[][]>>)[i18n.language]?.[name] ?? [];
  // Another language means another image file under the same key, so the error of the former one
  // has to be cleared here. Otherwise the new file would never be tried.
  useEffect(() => setError(undefined), [i18n.language]);
  // The image isn't rendered while there is an error, so clearing it on retry mounts the image
  // anew and loads it again.
  if (error) return <Failed error={error} retry={() => setError(undefined)} />;
  return (
    <button type="button" className={classes.picture} disabled={!onNext} onClick={onNext}>
      <img
        src={fileOf(name, i18n.language)}
        alt={alt}
        width={width}
        height={height}
        onError={() => setError(new Error(`the picture ${name} could not be loaded`))}
      />
      <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" aria-hidden="true">
        <defs>
          <marker
            id="help-arrow"
            viewBox="0 0 10 10"
            refX="9"
            refY="5"
            markerWidth="5"
            markerHeight="5"
            orient="auto"
          >
            <path d="M0 0 L10 5 L0 10 z" />
          </marker>
        </defs>
        {arrows.map(([x1, y1, x2, y2], index) => (
          <g key={index}>
            <line x1={x1} y1={y1} x2={x2} y2={y2} markerEnd="url(#help-arrow)" />
            <circle cx={x1} cy={y1} r="15" />
            <text x={x1} y={y1}>
              {index + 1}
            </text>
          </g>
        ))}
      </svg>
    </button>
  );
}
