import { Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Text } from '../data/text.ts';
import { help } from './help.ts';
import { articleLinks } from './model.ts';

/** A text of the help, in which "[add a patient](patient-search/add-new)" is a link to an article. */
export function HelpText({ text }: { text: Text }) {
  const { t } = useTranslation();
  // Every third piece is a link's text, and the one after it the link's article.
  const pieces = t(text.key, text.french).split(articleLinks);
  return pieces.map((piece, index) => {
    if (index % 3 === 0) return piece;
    if (index % 3 === 2) return null;
    const [section = '', subsection = ''] = pieces[index + 1]!.split('/');
    return (
      <Anchor
        key={index}
        component="button"
        type="button"
        pos="relative"
        underline="always"
        fz="inherit"
        onClick={(event) => {
          event.stopPropagation();
          help.goArticle(section, subsection);
        }}
      >
        {piece}
      </Anchor>
    );
  });
}
