// The scripts for macOS that recognise text in pictures. They print a JSON object of what was found: by page number, or by the
// picture's path. What can't be read is left out.

/** Recognises what a picture shows, line by line. `image` is a CGImage. */
const recognise = `
ObjC.import('Vision');
function textIn(image, languages) {
  const request = $.VNRecognizeTextRequest.alloc.init;
  request.recognitionLevel = 0; // accurate
  request.usesLanguageCorrection = true;
  request.recognitionLanguages = $(languages);
  const handler = $.VNImageRequestHandler.alloc.initWithCGImageOptions(image, $({}));
  if (!handler.performRequestsError($([request]), null)) return '';
  const lines = [];
  for (let index = 0; index < request.results.count; index++) {
    const best = request.results.objectAtIndex(index).topCandidates(1);
    if (best.count > 0) lines.push(best.objectAtIndex(0).string.js);
  }
  return lines.join('\\n');
}`;

/** Arguments: the file, then the numbers of its pages. */
export const PDF_SCRIPT = `
ObjC.import('AppKit');
ObjC.import('Quartz');
${recognise}
function imageOf(page) {
  const box = page.boundsForBox(0); // the whole sheet
  const size = $.NSMakeSize(box.size.width * 2.5, box.size.height * 2.5);
  return page.thumbnailOfSizeForBox(size, 0).CGImageForProposedRectContextHints(null, null, null);
}
function run([path, ...pages]) {
  const found = {};
  const pdf = $.PDFDocument.alloc.initWithURL($.NSURL.fileURLWithPath(path));
  if (pdf.isNil()) return '{}';
  for (const page of pages) {
    const number = Number(page);
    if (!(number >= 1 && number <= pdf.pageCount)) continue;
    try {
      found[page] = textIn(imageOf(pdf.pageAtIndex(number - 1)), ['zh-Hans', 'en-US', 'ar-SA']);
    } catch (error) {}
  }
  return JSON.stringify(found);
}`;

/** Arguments: the pictures' files. */
export const IMAGE_SCRIPT = `
ObjC.import('AppKit');
${recognise}
function run(paths) {
  const found = {};
  for (const path of paths) {
    try {
      const image = $.NSImage.alloc.initWithContentsOfFile(path);
      if (image.isNil()) continue;
      found[path] = textIn(image.CGImageForProposedRectContextHints(null, null, null), ['zh-Hans', 'en-US']);
    } catch (error) {}
  }
  return JSON.stringify(found);
}`;
