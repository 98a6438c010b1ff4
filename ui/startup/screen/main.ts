import { startScreen } from './screen';

// The window loads this once as a module; each replay runs it anew as a script.
startScreen();
