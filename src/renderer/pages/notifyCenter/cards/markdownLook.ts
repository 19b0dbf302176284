/** How a text that was written in Markdown looks; its page's styles end before it. */
export const markdownLook = `
  :is(h1, h2, h3, h4, h5, h6, p, ul, ol, blockquote, pre, table) { margin: 0 0 8px }
  :is(h1, h2, h3, h4, h5, h6) { font-size: 13px; font-weight: 600 }
  h1 { font-size: 16px; line-height: 24px }
  h2 { font-size: 14px }
  :is(ul, ol) { padding-left: 20px }
  blockquote { padding-left: 10px; border-left: 2px solid var(--nb_line_strong); color: var(--nb_ink_soft) }
  :is(pre, code) { border-radius: 4px; font: 12px/18px monospace; background: var(--nb_surface_sunk) }
  code { padding: 1px 4px }
  pre { padding: 8px 10px; white-space: pre-wrap }
  pre code { padding: 0 }
  hr { height: 1px; margin: 10px 0; border: 0; background: var(--nb_line) }
  table { border-collapse: collapse }
  :is(th, td) { padding: 4px 8px; border: 1px solid var(--nb_line); text-align: start }
  :last-child { margin-bottom: 0 }
`;
