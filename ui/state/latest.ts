/**
 * For answers that may come late: each call is a new question, and answers a test whether it is still the newest one.
 * `const ask = latest(); … const isCurrent = ask(); const reply = await …; if (!isCurrent()) return;`
 * A bare `ask()` drops what is still on its way. A component keeps its own one: `useRef(latest())`.
 */
export function latest(): () => () => boolean {
  let questions = 0;
  return () => {
    questions += 1;
    const own = questions;
    return () => own === questions;
  };
}
