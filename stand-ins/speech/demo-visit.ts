/** What the demo's speech service hears, whatever is said: a short visit. */
export const demoVisit = [
  { speaker: 'S1', text: 'Bonjour, qu’est-ce qui vous amène ?' },
  { speaker: 'S2', text: 'J’ai mal à la gorge depuis trois jours, et un peu de fièvre le soir.' },
  { speaker: 'S1', text: 'Vous toussez ? Vous avez du mal à avaler ?' },
  { speaker: 'S2', text: 'Je ne tousse pas, mais avaler fait mal.' },
  { speaker: 'S1', text: 'La température est à 38,2. La tension est à 125 sur 80, le pouls à 84.' },
  {
    speaker: 'S1',
    text: 'Les amygdales sont rouges, avec un dépôt blanc. Des ganglions sont sensibles sous la mâchoire.',
  },
  { speaker: 'S1', text: 'Vous êtes allergique à un médicament ?' },
  { speaker: 'S2', text: 'Oui, à l’aspirine, elle me donne des boutons.' },
  { speaker: 'S1', text: 'Je vous prescris de l’amoxicilline 1 g, deux fois par jour pendant six jours.' },
  { speaker: 'S1', text: 'Et du paracétamol, trois fois par jour si vous avez mal.' },
  { speaker: 'S1', text: 'On fera aussi une prise de sang, avec un hémogramme et une CRP.' },
  { speaker: 'S1', text: 'Vous restez à la maison aujourd’hui et demain, je vous fais un certificat.' },
];
