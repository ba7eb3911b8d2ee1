/*
 * Plays a training video whose address comes from `get-training-video`. The same address feeds a
 * visible link and an embedded frame, so the video can also be opened outside the page.
 */
import { Anchor, AspectRatio, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';

export function EducationPage() {
  const { t } = useTranslation();
  const video = useAnswer('get-training-video', {});
  const notSetUp = t(
    'educationPage.notSetUp',
    'Aucune vidéo de formation n’est configurée sur cet ordinateur.',
  );
  // The sandbox lets the player run scripts and keep its own origin, but not submit forms, open
  // windows or navigate the surrounding page. A player that needs one of these needs a further
  // token in the list.
  return (
    <SettingsPage>
      <Answered by={video} empty={<Empty>{notSetUp}</Empty>}>
        {(address) => (
          <Stack gap="lg">
            <Text>
              {t('educationPage.intro', 'Cette vidéo vous apprend à travailler avec Vuzo :')}{' '}
              <Anchor href={address} target="_blank" underline="always">
                {address}
              </Anchor>
            </Text>
            <AspectRatio ratio={16 / 9}>
              <iframe
                title={t('educationPage.videoTitle', 'Vidéo de formation')}
                src={address}
                sandbox="allow-scripts allow-same-origin allow-presentation"
                // Video hosts refuse to play for a page that doesn't name its origin.
                referrerPolicy="origin"
                allowFullScreen
                style={{ border: 0 }}
              />
            </AspectRatio>
          </Stack>
        )}
      </Answered>
    </SettingsPage>
  );
}
