/** Shown when the application's own files cannot be loaded, so the page needs none of them. */
const FAILURE_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Orlend recovery</title>
<style>
  body {
    display: grid;
    align-content: center;
    min-height: 100vh;
    margin: 0;
    padding: 32px 48px;
    box-sizing: border-box;
    background: #0c0b0a;
    color: #ede6da;
    font: 400 14px/1.55 'Inter Variable', Inter, system-ui, sans-serif;
  }
  h1 {
    margin: 0 0 12px;
    font-size: 20px;
    font-weight: 600;
    line-height: 1.3;
  }
  p {
    margin: 0;
    max-width: 52ch;
    color: #c8c0b0;
  }
</style>
<main>
  <h1>Orlend could not render its workspace.</h1>
  <p>A trusted workspace could not be restored safely. Quit and reopen Orlend; your canvas documents and local sessions were not deleted.</p>
</main>
</html>
`

/**
 * The whole page travels inside the address, so loading it needs neither a file nor a server. The
 * encoding matters: a bare `#`, such as the one in `#0c0b0a`, would start the URL's fragment and
 * cut the page off in the middle of its style.
 */
export const FAILURE_PAGE_URL = `data:text/html;charset=utf-8,${encodeURIComponent(FAILURE_PAGE)}`
