// Runs before anything is painted, so that a dark window never flashes white.
try {
  if (localStorage.getItem('mantine-color-scheme-value') === 'dark') {
    document.documentElement.dataset.mantineColorScheme = 'dark';
  }
} catch {
  // Without storage the window stays light.
}
