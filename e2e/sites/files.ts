/** Small real files, made when they are asked for. */
import { wavFile } from '../../service/speech.ts';

/** A PDF with one line of text on each page. On the first, there are also two links side by side at the top, and two fields to fill in. */
export function pdf(text: string, pages = 1): Buffer {
  const drawing = (words: string) => {
    const stream = `BT /F1 32 Tf 72 700 Td (${words}) Tj ET`;
    return `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`;
  };
  const others = Array.from({ length: pages - 1 }, (_, index) => ({ number: index + 2, place: 8 + 2 * index }));
  const links = ['https://beta.test/page?title=Linked', 'mailto:ada@alpha.test'].map(
    (address, at) =>
      `<< /Type /Annot /Subtype /Link /Rect [${72 + 230 * at} 750 ${292 + 230 * at} 800] /A << /S /URI /URI (${address}) >> >>`,
  );
  const page = (contents: number) =>
    `/Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${contents} 0 R /Resources << /Font << /F1 5 0 R >> >>`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [6 0 R 7 0 R] /DR << /Font << /F1 5 0 R >> >> >> >>',
    `<< /Type /Pages /Kids [3 0 R${others.map(({ place }) => ` ${place} 0 R`).join('')}] /Count ${pages} >>`,
    `<< ${page(4)} /Annots [6 0 R 7 0 R ${links.join(' ')}] >>`,
    drawing(text),
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>',
    '<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /Rect [72 500 523 660] /DA (/F1 32 Tf 0 g) >>',
    '<< /Type /Annot /Subtype /Widget /FT /Tx /T (town) /Rect [72 300 523 490] /DA (/F1 32 Tf 0 g) >>',
    ...others.flatMap(({ number, place }) => [`<< ${page(place + 1)} >>`, drawing(`${text} ${number}`)]),
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return place;
  });
  const table = file.length;
  file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('')}`;
  return Buffer.from(
    `${file}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${table}\n%%EOF\n`,
    'latin1',
  );
}

/** A sound file with a tone of the given length. */
export function wav(frequency: number, seconds: number): Buffer {
  const rate = 8000;
  const sound = Int16Array.from({ length: rate * seconds }, (_, at) =>
    Math.round(8000 * Math.sin((at / rate) * frequency * 2 * Math.PI)),
  );
  return wavFile(sound, rate);
}
