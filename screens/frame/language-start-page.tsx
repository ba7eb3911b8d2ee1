import { Button, Stack, Title } from '@mantine/core';
import { languages } from '#shared/languages.ts';
import { useAction } from '../ui/data.ts';
import { languageNames } from './languages.ts';

export function LanguageStartPage() {
  const setLang = useAction('set-lang');
  return (
    <Stack>
      <Title order={1}>Langue · Sprache · Language · Sprooch</Title>
      {languages.map((lang) => (
        <Button key={lang} variant="default" size="lg" onClick={() => setLang.mutate({ lang })}>
          {languageNames[lang]}
        </Button>
      ))}
    </Stack>
  );
}
