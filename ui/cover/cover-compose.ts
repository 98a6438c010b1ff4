/** Lays a book's title and its author's name over an illustration. */

const WIDTH = 1400;
const HEIGHT = 1980;
const CENTRE = WIDTH / 2;

const TITLE = {
  largest: 150,
  smallest: 26,
  step: 4,
  width: 1130,
  height: 630,
  lines: 4,
  lineHeight: 1.25,
  y: 370,
};
const AUTHOR = { largest: 64, smallest: 24, width: 1100, y: 1720 };

/** The parts of a drawing surface that tell how wide a text is. */
type Measure = Pick<CanvasRenderingContext2D, 'measureText'>;

/** Breaks a text between any two characters. */
export function splitTitle(surface: Measure, text: string, maxWidth: number): string[] {
  const lines: string[] = [];
  let line = '';
  for (const character of text) {
    if (line && surface.measureText(line + character).width > maxWidth) {
      lines.push(line);
      line = '';
    }
    line += character;
  }
  return line ? [...lines, line] : lines;
}

type Surface = Measure & Pick<CanvasRenderingContext2D, 'font'>;

/** The largest size in which a title fits its place, and its lines in that size. */
export function fitTitle(
  surface: Surface,
  title: string,
): { readonly size: number; readonly lines: string[] } {
  for (let size = TITLE.largest; ; size -= TITLE.step) {
    surface.font = `bold ${size}px serif`;
    const lines = splitTitle(surface, title, TITLE.width);
    const fits = lines.length <= TITLE.lines && lines.length * size * TITLE.lineHeight <= TITLE.height;
    if (fits || size <= TITLE.smallest) return { size, lines };
  }
}

/** Sets the largest font in which the author's name fits. */
function fitAuthor(surface: Surface, author: string): void {
  let size = AUTHOR.largest;
  surface.font = `${size}px serif`;
  while (size > AUTHOR.smallest && surface.measureText(author).width > AUTHOR.width) {
    size -= 1;
    surface.font = `${size}px serif`;
  }
}

async function decode(dataUrl: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  return image;
}

/** A cover as a PNG data URL, in the proportions of A4. */
export async function composeCover(illustration: string, title: string, author: string): Promise<string> {
  const image = await decode(illustration);
  const canvas = document.createElement('canvas');
  canvas.width = WIDTH;
  canvas.height = HEIGHT;
  const surface = canvas.getContext('2d');
  if (!surface) throw new Error('无法排版封面图片');

  const scale = Math.max(WIDTH / image.width, HEIGHT / image.height);
  const [width, height] = [image.width * scale, image.height * scale];
  surface.drawImage(image, (WIDTH - width) / 2, (HEIGHT - height) / 2, width, height);

  const shade = surface.createLinearGradient(0, 0, 0, HEIGHT);
  for (const [at, opacity] of [
    [0, 0.82],
    [0.38, 0.15],
    [0.62, 0.05],
    [1, 0.82],
  ] as const) {
    shade.addColorStop(at, `rgba(8, 12, 24, ${opacity})`);
  }
  surface.fillStyle = shade;
  surface.fillRect(0, 0, WIDTH, HEIGHT);

  surface.textAlign = 'center';
  surface.textBaseline = 'middle';
  surface.fillStyle = '#fffdf6';
  surface.shadowColor = 'rgba(0, 0, 0, 0.85)';
  surface.shadowBlur = 16;
  const { size, lines } = fitTitle(surface, title);
  lines.forEach((line, at) => {
    surface.fillText(line, CENTRE, TITLE.y + (at - (lines.length - 1) / 2) * size * TITLE.lineHeight);
  });
  fitAuthor(surface, author);
  surface.fillText(author, CENTRE, AUTHOR.y);
  return canvas.toDataURL('image/png');
}
