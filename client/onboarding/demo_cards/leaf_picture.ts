/**
 * Draws a leaf with three labelled parts and exports it as a data URL. The markup has to be
 * encoded, since a bare `#` of a colour would start the URL's fragment and cut the picture off.
 * The white boxes have the same numbers as `leafParts` in `demo_pictures.ts`, such as 198, 72, 95
 * and 32 for "Lamina"; change both together, or covers miss their words.
 */
const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360" width="640" height="360" font-family="sans-serif" font-size="22" fill="#2b3a2f">
<rect width="640" height="360" rx="12" fill="#f6f8f3"/>
<path d="M110 262C150 130 330 20 575 48C560 210 390 318 160 268Z" fill="#8fc48a"/>
<g fill="none" stroke="#4f8a55" stroke-linecap="round">
<path d="M64 284C220 235 420 150 566 54" stroke-width="7"/>
<path d="M190 238C190 205 200 175 222 150M285 199C288 160 305 122 340 92M385 152C392 118 410 88 445 62M225 225C270 245 310 250 350 245M320 184C370 205 420 208 462 196M425 131C465 148 500 150 535 140" stroke-width="3"/>
</g>
<g stroke="#2b3a2f" stroke-width="1.5"><path d="M246 104L262 140M384 275L345 246M74 300L80 283"/></g>
<g text-anchor="middle"><rect x="198" y="72" width="95" height="32" rx="6" fill="#fff"/><rect x="348" y="275" width="72" height="32" rx="6" fill="#fff"/><rect x="28" y="300" width="92" height="32" rx="6" fill="#fff"/>
<text x="245.5" y="95">Lamina</text><text x="384" y="298">Veins</text><text x="74" y="323">Petiole</text></g>
</svg>`;

/** The whole picture, so that a note that shows it needs no other file. */
export const leafPictureUrl = `data:image/svg+xml,${encodeURIComponent(svg)}`;
