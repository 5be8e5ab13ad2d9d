/*
 * Opens a page whose address carries tokens and checks that the fragment is dropped while the
 * query stays. Inside that page it then tries three scripts that must be refused, and three things
 * that must still work: WebAssembly in a worker, a request to the backend and an image from a data
 * URL.
 */
import { expect, inject, test } from 'vitest'
import { startPage } from '../support/page.ts'

const site = startPage()

test('tokens leave the address, and the page runs no script but its own', async () => {
  const page = await site.open()
  await page.goto('about:blank')
  await page.goto(`${site.url}?from=mail#access_token=secret&refresh_token=secret&type=signup`)
  expect(page.url()).toBe(`${site.url}?from=mail`)
  await page.getByRole('button', { name: '游客模式' }).first().waitFor()

  const outcome = await page.evaluate(async backend => {
    const ran: string[] = []
    Object.assign(window, { ran })
    const place = document.body.appendChild(document.createElement('div'))
    place.innerHTML = `<img src="nothing" onerror="ran.push('attribute')">`
    place.append(Object.assign(document.createElement('script'), { textContent: `ran.push('element')` }))
    const blob = URL.createObjectURL(new Blob([`ran.push('blob')`], { type: 'text/javascript' }))
    const refused = Object.assign(document.createElement('script'), { src: blob })
    // Load and error both end the wait, so a blob script that does run shows up in `ran` instead
    // of hanging the test.
    await new Promise(done => {
      refused.onload = refused.onerror = done
      place.append(refused)
    })

    const wasm = 'WebAssembly.compile(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]))'
    const worker = new Worker(
      URL.createObjectURL(new Blob([`${wasm}.then(() => postMessage('compiled'), error => postMessage(String(error)))`])),
    )
    const works = await new Promise(done => {
      worker.onmessage = ({ data }) => done(data)
      worker.onerror = () => done('no worker')
    })
    // The 401 shows that the backend itself answered; a blocked request would reject here and fail
    // the test.
    const { status } = await fetch(`${backend}/rest/v1/words`)
    const picture = new Image()
    picture.src = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
    await picture.decode()
    return { ran, works, status }
  }, inject('backendUrl'))
  expect(outcome).toEqual({ ran: [], works: 'compiled', status: 401 })
})
