// Runs before anything is painted, so that a dark window never flashes white.
if (location.pathname === '/video') {
  // Pictures of people want a dark room, whichever colours the other windows have or get meanwhile.
  const root = document.documentElement;
  const darken = () => {
    if (root.dataset.mantineColorScheme !== 'dark') root.dataset.mantineColorScheme = 'dark';
  };
  darken();
  new MutationObserver(darken).observe(root, { attributeFilter: ['data-mantine-color-scheme'] });
} else {
  try {
    if (localStorage.getItem('mantine-color-scheme-value') === 'dark') {
      document.documentElement.dataset.mantineColorScheme = 'dark';
    }
  } catch {
    // Without storage the window stays light.
  }
}
