/*
 * Checks that file addresses in a page give way to the PNG and JPEG bytes held in the RTF, while a
 * web address stays.
 */
import { expect, test } from "vitest";
import { withPicturesOfRtf } from "./local_pictures.ts";

const html =
  '<p><img width=5\nsrc="file:///tmp/a.png"> <img src="https://a.example/b.png"><img src="file:///tmp/c.jpg"></p>';
const png = "{\\*\\shppict{\\pict{\\*\\picprop{\\sp}}\\picw5\\pngblip{\\*\\blipuid 0a1b}89504e47\r\n0d0a}}";
const oldForm = "{\\nonshppict{\\pict\\wmetafile8 0100090000}}";
const jpeg = "{\\pict\\jpegblip FFD8FFE0}";

test("pictures that a word processor names by its own files come from its RTF, in their order", () => {
  expect(withPicturesOfRtf(html, png + oldForm + jpeg)).toBe(
    '<p><img width=5\nsrc="data:image/png;base64,iVBORw0K"> <img src="https://a.example/b.png"><img src="data:image/jpeg;base64,/9j/4A=="></p>',
  );
  // One picture for two file addresses: the counts differ, so the page comes back unchanged.
  expect(withPicturesOfRtf(html, jpeg)).toBe(html);
});
