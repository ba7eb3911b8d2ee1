/*
 * Draws Leaflet maps of a practice's place: one in which the place is chosen, and a still one that
 * only shows it. Leaflet keeps its own state outside React, so effects create and remove the maps,
 * and refs carry the newest values and callbacks into Leaflet's handlers. In the picker, a click,
 * a drag or a geocoded address is reported through onChange, and the position that comes back as a
 * prop moves the marker. The effect that builds the map must stay before the one that follows the
 * position, which needs `place` to be set.
 */
import 'leaflet/dist/leaflet.css';
import { Box } from '@mantine/core';
import L from 'leaflet';
import pin from 'leaflet/dist/images/marker-icon.png';
import pin2x from 'leaflet/dist/images/marker-icon-2x.png';
import shadow from 'leaflet/dist/images/marker-shadow.png';
import { type SyntheticEvent, use, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLine, type PracticeAddress } from '#shared/agenda/practice.ts';
import { fileUrl, makeRequest, WindowDoctor } from '../../data/operations.ts';

/**
 * There is a place only if both numbers are set; positionOf treats a single null like two.
 */
export interface Position {
  latitude: number | null;
  longitude: number | null;
}

const LUXEMBOURG = L.latLng(49.78, 6.1);
const OVERVIEW_ZOOM = 9;
const STREET_ZOOM = 16;
const MAX_ZOOM = 19;
/** Shorter addresses aren't worth a question to the geocoder. */
const SHORTEST_ADDRESS = 5;
/**
 * Each change of the address restarts this wait, so the geocoder is asked once typing pauses, not
 * at every key.
 */
const TYPING_PAUSE_MS = 1000;

/**
 * The images are imported so that the bundler supplies their addresses. The anchor [12, 41] is the
 * bottom centre of the 25 by 41 image, so the pin's tip marks the spot.
 */
const icon = L.icon({
  iconUrl: pin,
  iconRetinaUrl: pin2x,
  shadowUrl: shadow,
  iconSize: [25, 41],
  iconAnchor: [12, 41],
  popupAnchor: [1, -34],
  shadowSize: [41, 41],
});

/** Tiles come through the back end, since the window makes no outside requests. */
function createMap(box: HTMLElement, doctor: string | undefined, options?: L.MapOptions): L.Map {
  // The URL template stays empty because getTileUrl is replaced on the next line and builds each
  // address itself.
  const tiles = new L.TileLayer('', { attribution: '© OpenStreetMap contributors', maxZoom: MAX_ZOOM });
  tiles.getTileUrl = ({ x, y, z }) => fileUrl('map-tile', { x, y, z }, doctor);
  const map = L.map(box, options).addLayer(tiles);
  map.attributionControl.setPrefix(false);
  return map;
}

/**
 * Compares with null rather than testing for truth, since 0 is a valid coordinate.
 */
const positionOf = ({ latitude, longitude }: Position) =>
  latitude === null || longitude === null ? null : L.latLng(latitude, longitude);

/** Keeps the map's layers, which have high z-indexes of their own, below dialogs. */
const layers = { isolation: 'isolate' } as const;

/** A click in the map must not submit or close the form around it. */
const stop = (event: SyntheticEvent) => {
  // React handles the click at its root, after Leaflet's own listeners on the box have run, so the
  // map still gets it.
  event.preventDefault();
  event.stopPropagation();
};

/** The practice's marker, set by a click, by dragging it, or by the address that is being typed. */
export function PracticeLocationPicker(props: {
  position: Position;
  address: PracticeAddress;
  onChange(position: Position): void;
}) {
  const { position, address, onChange } = props;
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const box = useRef<HTMLDivElement>(null);
  // Set by the effect that builds the map, and used by the one that follows the position.
  const place = useRef<(at: L.LatLng) => void>(undefined);
  // The handlers below read the newest onChange from here, so a new callback doesn't rebuild the
  // map.
  const report = useRef(onChange);
  report.current = onChange;
  const first = useRef(positionOf(position));

  useEffect(() => {
    const map = createMap(box.current!, doctor);
    let marker: L.Marker | undefined;
    const tell = ({ lat, lng }: L.LatLng) => report.current({ latitude: lat, longitude: lng });
    // The marker is created at the first place and moved afterwards. A marker already there, as
    // after a drag, is left alone, but the view still centres on it.
    place.current = (at) => {
      if (!marker) {
        marker = L.marker(at, { icon, draggable: true }).addTo(map);
        marker.on('dragend', () => tell(marker!.getLatLng()));
      } else if (!marker.getLatLng().equals(at)) marker.setLatLng(at);
      map.setView(at, STREET_ZOOM);
    };
    // Gives the map a view even if no position is stored; a stored one then replaces it at street
    // level.
    map.setView(LUXEMBOURG, OVERVIEW_ZOOM);
    if (first.current) place.current(first.current);
    map.on('click', ({ latlng }) => {
      place.current?.(latlng);
      tell(latlng);
    });
    return () => void map.remove();
  }, [doctor]);

  const { latitude, longitude } = position;
  // Depends on the two numbers, not on the object, so a new object with equal coordinates doesn't
  // move the view back.
  useEffect(() => {
    const at = positionOf({ latitude, longitude });
    if (at) place.current?.(at);
  }, [latitude, longitude]);

  // The stored address has its marker already, which somebody may have set by hand.
  const typed = addressLine(address);
  // The address that needs no question. With a stored position it starts as the stored address;
  // without one it starts empty, so a stored address of at least 5 characters is looked up after
  // the pause.
  const known = useRef(first.current ? typed : '');
  const parts = useRef(address);
  parts.current = address;
  useEffect(() => {
    // Forgetting the known address here means that emptying the fields and typing the same address
    // again asks anew.
    if (typed.length < SHORTEST_ADDRESS) {
      known.current = '';
      return;
    }
    if (typed === known.current) return;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      // Noted before the request, so an address that isn't found isn't asked again at the next
      // render.
      known.current = typed;
      const { street, houseNumber, postalCode, city, country } = parts.current;
      const found = await makeRequest(
        'geocode-practice-address',
        {
          street: street ?? '',
          houseNumber: houseNumber ?? '',
          postalCode: postalCode ?? '',
          city: city ?? '',
          country: country ?? '',
        },
        doctor,
      ).catch(() => null);
      // An answer that arrives after the address has changed or the map has closed is dropped; a
      // failed request leaves the marker where it is.
      if (found && isCurrent) report.current({ latitude: found.lat, longitude: found.lng });
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [typed, doctor]);

  return (
    <Box
      ref={box}
      h={300}
      style={layers}
      role="application"
      aria-label={t('practiceSettings.location', 'Emplacement')}
      onClick={stop}
    />
  );
}

/**
 * Needs both coordinates, unlike the picker. A change of either one rebuilds the map.
 */
export function PracticeLocationMapView({ latitude, longitude }: { latitude: number; longitude: number }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Turns off every way to move or zoom that createMap would otherwise leave on; the marker
    // below takes no clicks or focus either.
    const isStill = {
      ...{ scrollWheelZoom: false, dragging: false, touchZoom: false, doubleClickZoom: false },
      ...{ boxZoom: false, keyboard: false, zoomControl: false },
    };
    const map = createMap(box.current!, doctor, isStill).setView([latitude, longitude], STREET_ZOOM);
    L.marker([latitude, longitude], { icon, interactive: false, keyboard: false }).addTo(map);
    return () => void map.remove();
  }, [doctor, latitude, longitude]);
  return (
    <Box
      ref={box}
      h={200}
      style={layers}
      role="img"
      aria-label={t('practiceSettings.location', 'Emplacement')}
      onClick={stop}
    />
  );
}
