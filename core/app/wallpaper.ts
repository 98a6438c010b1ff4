import { protocol } from 'electron';
import { serveVideo } from './serve-video';

const SCHEME = 'kro-wallpaper';

/** Must run before the shell is ready. */
export function registerWallpaperScheme(): void {
  protocol.registerSchemesAsPrivileged([
    { scheme: SCHEME, privileges: { standard: true, secure: true, stream: true } },
  ]);
}

/** Answers every request of the scheme with the chosen video, whatever the address says. */
export function registerKroWallpaperProtocol(video: () => string | undefined): void {
  protocol.handle(SCHEME, (request) => serveVideo(video() ?? '', request.headers.get('range')));
}
